import { useEffect, useEffectEvent } from 'react'
import { automationScheduler } from '../../stores/automations/automationScheduler'
import { useConversationStore } from '../../stores/conversations/conversationStore'
import { isOver, isWaitingForUser, openQuestionOf, type AgentTask } from '../../stores/tasks/agentTask'
import { answerOf, END_LABELS, endMessage } from '../../stores/tasks/outcome'
import { isKeptElsewhere } from '../../stores/tasks/taskOwner'
import { taskById, useTaskStore } from '../../stores/tasks/useTaskStore'
import type { ViewId } from '../../views'
import { openConversation } from '../Automation/useAutomationNotifications'
import { closeNotice, MAX_NOTICE_LENGTH, notify } from '../controls/overlays/notify'
import { isProgramInFront } from './isProgramInFront'

/**
 * Notifies the user of tasks that ask something or have ended by themselves, while no window of the program has the
 * focus.
 */
export function useTaskNotifications(onNavigate: (view: ViewId) => void): void {
  const showNotification = useEffectEvent(async (id: string) => {
    if (await isProgramInFront()) return
    const task = taskById(id)
    const text = task && newsOf(task)
    if (!text) return // answered meanwhile
    const { conversationId = '', title } = task
    const conversation = useConversationStore.getState().summaries?.find((each) => each.id === conversationId)
    notify({
      id,
      title: conversation?.title ?? title,
      text: text.slice(0, MAX_NOTICE_LENGTH),
      onOpen: () => openConversation(conversationId, onNavigate),
    })
  })
  useEffect(() => {
    const told = new Set<string>()
    const stop = useTaskStore.subscribe(({ tasks }, { tasks: before }) => {
      if (tasks === before) return
      for (const task of tasks) {
        const known = before.find(({ id }) => id === task.id)
        if (!known || known === task || isKeptElsewhere(task.id) || newsOf(task) === newsOf(known)) continue
        told.add(task.id)
        void showNotification(task.id)
      }
    })
    const closeAll = () => {
      told.forEach(closeNotice)
      told.clear()
    }
    window.addEventListener('focus', closeAll)
    return () => {
      stop()
      window.removeEventListener('focus', closeAll)
    }
  }, [])
}

/** Returns what the user should know of a task; undefined while it works, and after the user has stopped it. */
function newsOf(task: AgentTask): string | undefined {
  // A scheduled run doesn't wait for answers: its own notification tells at the end what is open.
  const run = automationScheduler.getLogs().find(({ taskId }) => taskId === task.id)
  if (run && (run.trigger === 'scheduled' || isOver(task))) return undefined
  if (isWaitingForUser(task)) return `等你回答：${openQuestionOf(task)}`
  if (!isOver(task) || task.status === 'cancelled') return undefined
  return `${END_LABELS[task.status]}：${endMessage(task)?.reason || answerOf(task)}`
}
