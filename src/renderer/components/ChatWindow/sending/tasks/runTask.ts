import type { AllowedCall } from '../../../../../shared/agent/taskRequest'
import type { TaskCheckpoint } from '../../../../../shared/agent/records'
import { failure, type Failure } from '../../../../../shared/result'
import type { TurnEnding } from '../../../../../shared/agent/ending'
import { isOver, withEnding, type AgentTask } from '../../../../stores/tasks/agentTask'
import type { ChatAttachment, ChatMessage, ConversationPart } from '../../../../../shared/conversation'
import { getCachedMemories } from '../../../../services/memoriesClient'
import { currentUserKey } from '../../../../services/session/currentUserKey'
import { switchedForTask } from '../../state/switches'
import { flushAgentEvents } from '../../../../stores/tasks/useAgentEventBridge'
import { isTaskRunning, taskById, useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { conversationById } from '../../../../stores/conversations/conversationStore'
import { addTask } from './syncAgentPhaseData'
import { modelFor, agentTaskOptions } from '../../../../stores/agents/agentTaskOptions'
import { agentById } from '../../../../stores/agents/customAgents'
import { asTeam, type TeamChoice } from '../../team/asTeam'
import { executeOnceFree } from './executeOnceFree'
import { contextLengthOf } from '../contextLength'
import { soon } from '../soon'
import { taskContext } from './taskContext'
import { runIn } from '../useRun'
import { whyNothingCame } from '../whyNothingCame'

interface Work extends Partial<TeamChoice> {
  goal: string
  /** What the user said, when this is more than another try. */
  said?: string
  files?: ChatAttachment[]
  checkpoint?: TaskCheckpoint
  /** What the user has replied to the checkpoint's task, which waits for it. */
  reply?: string
  /** Only plans what there is to do. */
  isAnalysis?: boolean
  /** Whose run it is. It is told its folder and this note, and nothing else. */
  automation?: { name: string; note: string; isUnattended: boolean; allowedCalls?: AllowedCall[] }
}

/**
 * Has the agent work on a goal, in the conversation's mode and folder. Settles when the task has ended. What it says
 * and does meanwhile comes in as events, which make the task that the transcript shows.
 */
export async function runTask(conversationId: string, work: Work): Promise<void> {
  const conversation = conversationById(conversationId)
  const model = modelFor(work.automation ? undefined : conversation?.agentId)
  if (!conversation || !model || runIn(conversationId)) return
  const goal = work.checkpoint?.goal || work.goal
  const { createTask, setTaskError, changeTask } = useTaskStore.getState()
  const { said, files, automation, roleIds, mayBeAlone } = work
  const title = (automation?.name ?? goal).slice(0, 50)
  const taskId = createTask({ title, goal, modelId: model.model, conversationId, roleIds })
  void addTask(conversationId, { said, files, title: automation?.name, task: taskById(taskId)! })
  const told = automation
    ? toldOfAutomation(conversation, automation)
    : await toldOf(conversation, { ...work, goal }, contextLengthOf(model.model, model.facts))
  if (!isTaskRunning(taskId)) return // stopped before it began
  const execute = roleIds ? asTeam({ roleIds, mayBeAlone }) : hostApi.agent.execute
  const request = { ...model, ...told, taskId, userId: currentUserKey(), goal }
  const answer = await executeOnceFree(request, execute).catch(notBegun)
  if (!answer) return
  flushAgentEvents()
  if (!answer.success) return setTaskError(taskId, answer.error)
  const task = taskById(taskId)
  if (task && !isOver(task)) changeTask(taskId, (task) => endedAs(task, answer.data)) // its last event was lost
}

/** What the agent is told besides its goal, as the conversation was before. */
async function toldOf(conversation: ConversationPart, work: Work, length: number) {
  const { goal, files, checkpoint, reply, isAnalysis } = work
  const memories = await soon(getCachedMemories(), [])
  return {
    mode: conversation.mode === 'team' ? 'craft' : conversation.mode, // a team's work goes on with a single agent
    ...switchedForTask(),
    ...agentTaskOptions(agentById(conversation.agentId)),
    memories: memories.map(({ title, content }) => ({ title, content })),
    context: {
      ...(await taskContext(withoutQuestion(conversation, work), length, files)),
      ...(isAnalysis && { _debugMode: 'analysis-only' as const, goal }),
      checkpoint,
      reply,
    },
  }
}

/** What is answered now may stand in the conversation already, with tries that have brought nothing. */
function withoutQuestion(conversation: ConversationPart, { said, checkpoint }: Work): ConversationPart {
  const { messages } = conversation
  const isFutile = (message: ChatMessage) =>
    message.role === 'assistant' && !checkpoint && whyNothingCame(message) !== undefined
  const at = messages.findLastIndex((message) => !isFutile(message))
  const isAsked = said === undefined && messages[at]?.role === 'user'
  return isAsked ? { ...conversation, messages: messages.slice(0, at) } : conversation
}

const toldOfAutomation = (
  { id, workspacePath }: ConversationPart,
  { note, isUnattended, allowedCalls }: NonNullable<Work['automation']>,
) => ({
  mode: 'craft',
  context: { conversationId: id, workspacePath, conversationContext: note, isUnattended, allowedCalls },
})

/** Nothing without a connection: the task goes on, and the page is loaded again, which reads how things stand. */
async function notBegun(cause: unknown): Promise<Failure | undefined> {
  const isConnected = await hostApi.agent.listRunning().catch(() => undefined)
  return isConnected && failure(cause, '任务执行异常')
}

type Answer = { success: boolean; result: string; ending?: TurnEnding }

const endedAs = (task: AgentTask, { success, result, ending }: Answer): AgentTask =>
  withEnding({ ...task, result, hasFailed: !success }, ending)
