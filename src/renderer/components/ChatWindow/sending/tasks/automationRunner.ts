import { messageCountOf } from '../../../../../shared/conversation'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import type { Automation } from '../../../../stores/automations/automation'
import type { AutomationRunner, RunOutcome } from '../../../../stores/automations/automationScheduler'
import {
  beginAnother,
  openConversation,
  sendingIn,
  useConversationStore,
} from '../../../../stores/conversations/conversationStore'
import { isOver, type AgentTask } from '../../../../stores/tasks/agentTask'
import { reasonOf } from '../../../../stores/tasks/outcome'
import { wasInterrupted } from '../../../../stores/tasks/readTask'
import { taskById, useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { chosenModel } from '../../../../services/models/chosenModel'
import { runIn } from '../useRun'
import { runTask } from './runTask'

/** Of one conversation, some fifty runs. */
const MOST_MESSAGES = 100

/** Has the agent carry out automations as if their user said each time what is to be done. */
export const automationRunner: AutomationRunner = {
  async run(automation, trigger, onBegun) {
    if (!chosenModel()) return { success: false, output: '❌ 还没有连接模型' }
    const { name, prompt: goal, allowedCalls } = automation
    const isUnattended = trigger === 'scheduled'
    const conversationId = await conversationFor(automation)
    const running = runTask(conversationId, {
      goal,
      said: goal,
      automation: { name, isUnattended, allowedCalls },
    })
    const taskId = runIn(conversationId)?.id ?? ''
    const ended = endOf(taskId)
    onBegun({ conversationId, taskId })
    await running
    return outcomeOf(await ended)
  },

  async follow(taskId) {
    if (!taskId) return undefined // it had not begun
    await useTaskStore.getState().loadTasks([taskId])
    return outcomeOf(await endOf(taskId))
  },
}

/** The last one, unless something else goes on there, its user has taken it elsewhere, or it has become long. */
async function conversationFor({ conversationId: id = '', name, workspace }: Automation): Promise<string> {
  const isThere = useConversationStore.getState().summaries?.some((summary) => summary.id === id)
  const last = isThere ? await openConversation(id) : undefined
  const isFree = !runIn(id) && !sendingIn.has(id)
  const isInFolder = !workspace || last?.workspacePath === workspace
  if (last && isFree && isInFolder && messageCountOf(last) < MOST_MESSAGES) return id
  const workspaceName = workspace && fileNameOf(workspace)
  return beginAnother({ title: name, mode: 'craft', workspacePath: workspace, workspaceName })
}

/** The task as it ended; nothing when its conversation was deleted before. */
function endOf(taskId: string): Promise<AgentTask | undefined> {
  return new Promise((resolve) => {
    const look = () => {
      const task = taskById(taskId)
      if (task && !isOver(task)) return
      stop()
      resolve(task)
    }
    const stop = useTaskStore.subscribe(look)
    look()
  })
}

/** Of one that its user has stopped, or that ended with the program, nothing is known. */
function outcomeOf(task: AgentTask | undefined): RunOutcome | undefined {
  if (!task || wasInterrupted(task) || task.status === 'cancelled') return undefined
  const { status, result } = task
  if (status === 'waiting')
    return { success: true, output: reasonOf(task) || result || '', needsAnswer: true }
  if (status !== 'error') return { success: true, output: result ?? '' }
  return { success: false, output: `❌ ${reasonOf(task) || result || '未知错误'}` }
}
