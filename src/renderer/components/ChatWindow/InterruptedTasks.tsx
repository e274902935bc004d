/*
 * Looks once, on mount, for checkpoints whose tasks are unfinished, and offers a button for each
 * of their conversations. The list found then only shrinks: by opening a conversation or by
 * dismissing them all. What is shown is worked out on each render from that list, the known titles
 * and the open conversation.
 */
import { useEffect, useState } from 'react'
import { usePageEvent } from '../../pageEvents'
import { useConversationStore } from '../../stores/conversations/conversationStore'
import { checkpointStore } from '../../stores/tasks/checkpointStore'
import { isUnfinished, readTask } from '../../stores/tasks/readTask'
import { Button } from '../controls/Button'
import { selectConversation } from './chatStore'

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
  // Whoever has seen one knows of it.
  usePageEvent('conversation:active', ({ conversationId }) =>
    setFound(found.filter((task) => ![activeId, conversationId].includes(task.conversationId))),
  )
  // Without summaries no title is found, so nothing is shown until they are there.
  const summaries = useConversationStore(({ summaries }) => summaries) ?? []
  // Returning an empty array drops the entry: the open conversation needs no button, and one
  // without a summary has no title to show.
  const shown = found.flatMap(({ conversationId, taskId }) => {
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
          onClick={() => selectConversation(conversationId)}
        >
          <span>{title}</span>
        </Button>
      ))}
      <Button
        kind="quiet"
        className="chat-ignore"
        onClick={() => {
          // The loop below still has its entries, because `shown` belongs to this render and isn't
          // changed by emptying the state.
          setFound([])
          for (const { taskId } of shown) void readTask(taskId) // notes that it has ended
        }}
      >
        忽略
      </Button>
    </p>
  )
}

async function findInterrupted(): Promise<Interrupted[]> {
  const checkpoints = await checkpointStore.list()
  // The checks run side by side; each gives a list of one or none, which `flat` joins in
  // checkpoint order.
  const found = await Promise.all(
    checkpoints.map(async ({ conversationId, taskId }) =>
      (await isUnfinished(taskId)) ? [{ conversationId, taskId }] : [],
    ),
  )
  return found.flat()
}
