import { messageCountOf } from '../../../../../shared/conversation'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { localTime, type Automation } from '../../../../stores/automations/automation'
import type { AutomationRunner, RunOutcome } from '../../../../stores/automations/automationScheduler'
import {
  createConversation,
  openConversation,
  sendingIn,
  useConversationStore,
} from '../../../../stores/conversations/conversationStore'
import { isOver, type AgentTask } from '../../../../stores/tasks/agentTask'
import { answerOf, lastText, reasonOf } from '../../../../stores/tasks/outcome'
import { wasInterrupted } from '../../../../stores/tasks/readTask'
import { taskById, useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { chosenModel } from '../../../../services/models/chosenModel'
import { runIn } from '../useRun'
import { runTask } from './runTask'

/** The maximum length of an automation's conversation, which is about fifty runs. */
const MAX_MESSAGES = 100

/** Runs automations as if the user had sent their goal as a message. */
export const automationRunner: AutomationRunner = {
  async run(automation, trigger, onBegun) {
    if (!chosenModel()) return { status: 'failed', output: '❌ 还没有连接模型' }
    const { name, prompt: goal, allowedCalls, allowedHosts } = automation
    const isUnattended = trigger === 'scheduled'
    const conversationId = await conversationFor(automation)
    const running = runTask(conversationId, {
      goal,
      userText: goal,
      automation: { name, note: noteFor(automation), isUnattended, allowedCalls, allowedHosts },
    })
    const taskId = runIn(conversationId)?.id ?? ''
    const ended = endOf(taskId)
    onBegun({ conversationId, taskId })
    await running
    return outcomeOf(await ended)
  },

  async follow(taskId) {
    if (!taskId) return undefined // the task could not be started
    const loadAndFollow = async () => {
      await useTaskStore.getState().loadTasks([taskId])
      return endOf(taskId)
    }
    // A task that moves here from a closed window is removed for a moment and loaded again.
    return outcomeOf((await loadAndFollow()) ?? (await loadAndFollow()))
  },
}

/** The model ends its answer with this text when the user needs no notification. */
const NO_NOTIFICATION = '（无需通知）'

/** Tells the model that this is a scheduled run. Otherwise it would explain how to set up a schedule. */
function noteFor({ name, frequencyType, onceDateTime }: Automation): string {
  const [day, time] = localTime(Date.now()).slice(0, 16).split('T')
  const planned = frequencyType === 'once' && onceDateTime ? `，原定 ${onceDateTime.replace('T', ' ')}` : ''
  return `这是自动化“${name}”的一次运行（现在是 ${day} ${time}${planned}）。时间由程序安排，你现在就做这一次该做的事；要提醒的，直接说出提醒的话。
你的回答会作为系统通知显示给用户，通知里只有纯文字。用户只想在某种情况下得到通知、而这次没有出现时，在回答末尾写上${NO_NOTIFICATION}。`
}

/**
 * Returns the automation's last conversation, or a new one if that is busy, too long or now used with another folder.
 */
async function conversationFor({ conversationId: id = '', name, workspace }: Automation): Promise<string> {
  const isThere = useConversationStore.getState().summaries?.some((summary) => summary.id === id)
  const last = isThere ? await openConversation(id) : undefined
  const isFree = !runIn(id) && !sendingIn.has(id)
  const isInFolder = !workspace || last?.workspacePath === workspace
  if (last && isFree && isInFolder && messageCountOf(last) < MAX_MESSAGES) return id
  const workspaceName = workspace && fileNameOf(workspace)
  return createConversation({ title: name, mode: 'craft', workspacePath: workspace, workspaceName })
}

/** Resolves with the ended task, or undefined if its conversation was deleted. */
function endOf(taskId: string): Promise<AgentTask | undefined> {
  return new Promise((resolve) => {
    const check = () => {
      const task = taskById(taskId)
      if (task && !isOver(task)) return
      stop()
      resolve(task)
    }
    const stop = useTaskStore.subscribe(check)
    check()
  })
}

/** Returns undefined for a task that was interrupted when the program closed. */
function outcomeOf(task: AgentTask | undefined): RunOutcome | undefined {
  if (!task || wasInterrupted(task)) return undefined
  const { status, result = '' } = task
  if (status === 'cancelled') return { status, output: '已停止' }
  const answer = answerOf(task).trim()
  if (status !== 'waiting' && status !== 'error')
    return { status: 'success', output: answer, ...(answer.endsWith(NO_NOTIFICATION) && { isQuiet: true }) }
  // Add the reason to the answer, unless the answer contains it already.
  const reason = reasonOf(task)
  const said = lastText(task) ?? ''
  const output = (said.includes(reason) ? said : [reason, said].filter(Boolean).join('\n\n')) || result
  if (status === 'waiting') return { status, output }
  return { status: 'failed', output: `❌ ${output || '未知错误'}` }
}
