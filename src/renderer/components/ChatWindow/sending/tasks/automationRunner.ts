import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { localTime, type Automation } from '../../../../stores/automations/automation'
import type { AutomationRunner, RunOutcome } from '../../../../stores/automations/automationScheduler'
import {
  createConversation,
  messagesOf,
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
import { keepLastQuietRuns } from './quietRuns'
import { runTask } from './runTask'

/** How long a run waits until its conversation is free. */
const MAX_WAIT_MS = 10 * 60_000
/** How much of what the user has written in the conversation is told to each run. */
const MAX_WORDS = 20_000

/** Runs automations as if the user had sent their goal as a message. */
export const automationRunner: AutomationRunner = {
  async run(automation, trigger, onBegun) {
    if (!chosenModel()) return { status: 'failed', output: '❌ 还没有连接模型' }
    const { name, prompt: goal, allowedCalls, allowedHosts } = automation
    const isUnattended = trigger === 'scheduled'
    const { conversationId, homeId } = await conversationFor(automation)
    const words = await wordsIn(homeId, goal)
    const running = runTask(conversationId, {
      goal,
      userText: goal,
      automation: { name, note: noteFor(automation) + words, isUnattended, allowedCalls, allowedHosts },
    })
    const taskId = runIn(conversationId)?.id ?? ''
    const ended = endOf(taskId)
    onBegun({ conversationId, taskId, homeId })
    await running
    const outcome = outcomeOf(await ended)
    if (outcome?.isQuiet) await keepLastQuietRuns(conversationId, taskId)
    return outcome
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
 * Returns the automation's own conversation (`homeId`), and the one for this run. That is a new one while its own stays
 * busy. If that was deleted or is now used with another folder, the new one takes its place.
 */
async function conversationFor({ conversationId: id = '', name, workspace }: Automation) {
  const isThere = useConversationStore.getState().summaries?.some((summary) => summary.id === id)
  const own = isThere ? await openConversation(id) : undefined
  const isHome = own !== undefined && (!workspace || own.workspacePath === workspace)
  if (isHome && (await isFreeSoon(id))) return { conversationId: id, homeId: id }
  const workspaceName = workspace && fileNameOf(workspace)
  const fields = { title: name, mode: 'craft', workspacePath: workspace, workspaceName }
  const conversationId = createConversation(fields)
  return { conversationId, homeId: isHome ? id : conversationId }
}

/** Waits until nothing else runs in a conversation, and returns whether that is so in time. */
async function isFreeSoon(id: string): Promise<boolean> {
  const isFree = () => !runIn(id) && !sendingIn.has(id)
  const deadline = Date.now() + MAX_WAIT_MS
  while (!isFree() && Date.now() < deadline) await new Promise((resolve) => setTimeout(resolve, 1000))
  return isFree()
}

/** Returns what the user has written in the automation's conversation, since it may be meant for all later runs. */
async function wordsIn(conversationId: string, prompt: string): Promise<string> {
  const words: string[] = []
  for await (const messages of messagesOf(conversationId))
    words.push(
      ...messages.flatMap(({ role, content }) => (role === 'user' && content !== prompt ? content : [])),
    )
  if (words.length === 0) return ''
  return `\n\n用户在这个自动化的对话里还说过下面的话，后说的优先。对以后也有效的要求，这次照做；只说当时的事，不用再做：\n${words.join('\n').slice(-MAX_WORDS)}`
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
