import type { TaskCheckpoint } from '../../../../../shared/agent/records'
import { failure, type Failure } from '../../../../../shared/result'
import { isOver, updateTaskStatus, type AgentTask } from '../../../../stores/tasks/agentTask'
import type { ChatAttachment, ConversationPart } from '../../../../../shared/conversation'
import { ownSystemPrompt } from '../../../../services/aiConfig'
import { getCachedMemories } from '../../../../services/memoriesClient'
import { isSwitchedOn } from '../../state/switches'
import { checkpointStore } from '../../../../stores/tasks/checkpointStore'
import { flushAgentEvents } from '../../../../stores/tasks/useAgentEventBridge'
import { taskById, useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { conversationById } from '../../../../stores/conversations/conversationStore'
import { addTask } from './syncAgentPhaseData'
import { chosenModel } from '../chosenModel'
import { summarizeTask } from './summarizeTask'
import { soon } from '../soon'
import { taskContext } from './taskContext'
import { runIn } from '../useRun'

interface Work {
  goal: string
  /** What the user said, when this is more than another try. */
  said?: string
  files?: ChatAttachment[]
  checkpoint?: TaskCheckpoint
  /** Only plans what there is to do. */
  isAnalysis?: boolean
}

/**
 * Has the agent work on a goal, in the conversation's mode and folder. Settles when the task has ended. What it says
 * and does meanwhile comes in as events, which make the task that the transcript shows.
 */
export async function runTask(conversationId: string, work: Work): Promise<void> {
  const conversation = conversationById(conversationId)
  const model = chosenModel()
  if (!conversation || !model || runIn(conversationId)) return
  const goal = work.checkpoint?.goal || work.goal
  const { createTask, setTaskError, changeTask } = useTaskStore.getState()
  const taskId = createTask({ title: goal.slice(0, 50), goal, modelId: model.model, conversationId })
  void addTask(conversationId, { said: work.said, files: work.files, task: taskById(taskId)! })
  const told = await toldOf(conversation, { ...work, goal })
  const begun = taskById(taskId)
  if (!begun || isOver(begun)) return // stopped before it began
  const answer = await hostApi.agent.execute({ ...model, ...told, taskId, goal }).catch(notBegun)
  if (!answer) return
  flushAgentEvents()
  if (!answer.success) return setTaskError(taskId, answer.error)
  const task = taskById(taskId)
  if (task && !isOver(task)) changeTask(taskId, (task) => endedAs(task, answer.data)) // its last event was lost
  void summarizeTask(taskId, model)
}

/** What the agent is told besides its goal, as the conversation was before. */
async function toldOf(conversation: ConversationPart, { goal, files, checkpoint, isAnalysis }: Work) {
  const memories = await soon(getCachedMemories(), [])
  if (!checkpoint) await checkpointStore.clear(conversation.id) // an older task's, which this one could be taken for
  return {
    mode: conversation.mode === 'team' ? 'craft' : conversation.mode, // a team's work goes on with a single agent
    stepByStep: isSwitchedOn('stepByStep'),
    agentSystemPrompt: ownSystemPrompt(),
    memories: memories.map(({ title, content }) => ({ title, content })),
    context: {
      ...taskContext(conversation, files),
      ...(isAnalysis && { _debugMode: 'analysis-only' as const, goal }),
      checkpoint,
    },
  }
}

/** Nothing without a connection: the task goes on, and the page is loaded again, which reads how things stand. */
async function notBegun(cause: unknown): Promise<Failure | undefined> {
  const isConnected = await hostApi.agent.listRunning().catch(() => undefined)
  return isConnected && failure(cause, '任务执行异常')
}

const endedAs = (task: AgentTask, { success, result }: { success: boolean; result: string }): AgentTask =>
  updateTaskStatus({ ...task, result }, success ? 'completed' : 'error')
