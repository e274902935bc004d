/*
 * Listens to the automation scheduler and turns its events into notifications. Missed runs are
 * gathered in one notice that leads to the automations, while a finished or waiting run gets its
 * own, which leads to its conversation if there is one. describeRun words the outcome, and
 * openConversation makes the switch to the chat.
 */
import { useEffect, useEffectEvent } from 'react'
import { sendPageEvent } from '../../pageEvents'
import type { Automation } from '../../stores/automations/automation'
import { automationScheduler, type AutomationEvent } from '../../stores/automations/automationScheduler'
import { isWaitingForUser, openQuestionOf } from '../../stores/tasks/agentTask'
import { useTaskStore } from '../../stores/tasks/useTaskStore'
import type { ViewId } from '../../views'
import { MAX_NOTICE_LENGTH, notify } from '../controls/overlays/notify'
import { describeMissedRun } from './describeAutomation'

/** Notifies the user when an automation has run, or could not run when it was due. */
export function useAutomationNotifications(onNavigate: (view: ViewId) => void): void {
  // An effect event sees the latest onNavigate, so the subscription below can stay in place when
  // the callback changes.
  const showNotification = useEffectEvent((news: AutomationEvent) => {
    if (news.kind === 'missed')
      return notify({
        id: 'missed',
        title: '有自动化错过了运行时间',
        text: `${news.automations.map((each) => `${each.name} ${describeMissedRun(each)}`).join('；')}。在“自动化”里可以运行一次。`,
        onOpen: () => onNavigate('automation'),
      })
    const { id, name, conversationId } = news.automation
    const { tasks } = useTaskStore.getState()
    // Looks for a task in the run's conversation that is waiting for the user, so that the notice
    // can show the open question itself.
    const asking = tasks.find((task) => task.conversationId === conversationId && isWaitingForUser(task))
    // The question goes first, because the text is cut at its end when it exceeds
    // MAX_NOTICE_LENGTH.
    const question = asking ? `等你回答：${openQuestionOf(asking)}\n` : ''
    notify({
      id,
      title: name,
      text: (question + describeRun(news.automation)).slice(0, MAX_NOTICE_LENGTH),
      onOpen: () =>
        conversationId ? openConversation(conversationId, onNavigate) : onNavigate('automation'),
    })
  })
  // Subscribes once on mount. What onEvent returns becomes the effect's cleanup, so it has to be
  // the function that unsubscribes.
  useEffect(() => automationScheduler.onEvent((news) => showNotification(news)), [])
}

export function openConversation(conversationId: string, onNavigate: (view: ViewId) => void): void {
  onNavigate('chat')
  sendPageEvent('conversation:resume', { conversationId })
}

function describeRun(automation: Automation): string {
  const { prompt, status, failures = 0, lastRunStatus, lastOutput = '' } = automation
  if (lastRunStatus === 'waiting') return `等你回答：${lastOutput}`
  if (lastRunStatus !== 'failed') return lastOutput
  // The text says that the schedule has stopped only after at least two failures in a row. A
  // single failure is just reported as not completed, even with the status "failed".
  const hasStopped = status === 'failed' && failures > 1
  // Include the prompt, so that a reminder is useful even if the model can't be reached.
  return `${prompt}\n${hasStopped ? `连续 ${failures} 次没有完成，定时调度已停止` : '没有完成'}：${lastOutput.replace(/^❌ /, '')}`
}
