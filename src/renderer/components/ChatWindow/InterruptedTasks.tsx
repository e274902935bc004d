import { useEffect, useState } from 'react'
import { useShallow } from 'zustand/shallow'
import { useConversationStore } from '../../stores/conversations/conversationStore'
import { checkpointStore } from '../../stores/tasks/checkpointStore'
import { isUnfinished } from '../../stores/tasks/readTask'
import { useTaskStore } from '../../stores/tasks/useTaskStore'
import { Button } from '../controls/Button'
import { showConversation } from './chatStore'

interface Interrupted {
  conversationId: string
  taskId: string
}

/** Names the conversations whose tasks were cut off when the program ended. Each offers there to go on. */
export function InterruptedTasks({ activeId }: { activeId: string }) {
  const [found, setFound] = useState<Interrupted[]>([])
  useEffect(() => {
    let isWanted = true
    void findInterrupted().then((tasks) => isWanted && setFound(tasks))
    return () => void (isWanted = false)
  }, [])
  // One that has been read is known to have ended.
  const unread = useTaskStore(
    useShallow(({ tasks }) => found.filter(({ taskId }) => !tasks.some(({ id }) => id === taskId))),
  )
  const summaries = useConversationStore(({ summaries }) => summaries) ?? []
  const shown = unread.flatMap(({ conversationId, taskId }) => {
    const { title } = summaries.find(({ id }) => id === conversationId) ?? {}
    return conversationId === activeId || title === undefined ? [] : { conversationId, taskId, title }
  })
  if (shown.length === 0) return null
  return (
    <p className="chat-interrupted">
      上次没有做完：
      {shown.map(({ conversationId, title }) => (
        <Button
          key={conversationId}
          kind="quiet"
          className="chat-resume"
          onClick={() => showConversation(conversationId)}
        >
          <span>{title}</span>
        </Button>
      ))}
      <Button
        kind="quiet"
        className="chat-ignore"
        onClick={() => void useTaskStore.getState().loadTasks(shown.map(({ taskId }) => taskId))}
      >
        忽略
      </Button>
    </p>
  )
}

async function findInterrupted(): Promise<Interrupted[]> {
  const checkpoints = await checkpointStore.list()
  const found = await Promise.all(
    checkpoints.map(async ({ conversationId, taskId }) =>
      (await isUnfinished(taskId)) ? [{ conversationId, taskId }] : [],
    ),
  )
  return found.flat()
}
