import type { TaskCheckpoint } from '../../../../../shared/agent/records'
import { failure, type Failure } from '../../../../../shared/result'
import type { TurnEnding } from '../../../../../shared/agent/ending'
import type { Automation } from '../../../../stores/automations/automation'
import { isOver, withEnding, type AgentTask } from '../../../../stores/tasks/agentTask'
import type { ChatAttachment, ChatMessage, ConversationPart } from '../../../../../shared/conversation'
import { getCachedMemories } from '../../../../services/memoriesClient'
import { currentUserKey } from '../../../../services/session/currentUserKey'
import { taskSwitchFields } from '../../state/switches'
import { flushAgentEvents } from '../../../../stores/tasks/useAgentEventBridge'
import { taskById, useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { conversationById } from '../../../../stores/conversations/conversationStore'
import { addTask } from './syncAgentPhaseData'
import { modelFor, agentTaskOptions } from '../../../../stores/agents/agentTaskOptions'
import { agentById } from '../../../../stores/agents/customAgents'
import { executeAsTeam, type TeamChoice } from '../../team/executeAsTeam'
import { executeWhenSlotFree } from './executeWhenSlotFree'
import { contextLengthOf } from '../contextLength'
import { withTimeout } from '../withTimeout'
import { taskContext } from './taskContext'
import { runIn } from '../useRun'
import { missingResultReason } from '../missingResultReason'

interface Work extends Partial<TeamChoice> {
  goal: string
  /** The user's new message; undefined for a retry. */
  userText?: string
  files?: ChatAttachment[]
  checkpoint?: TaskCheckpoint
  /** The user's reply to the question of the checkpoint's task. */
  reply?: string
  /** Only creates a plan. */
  isAnalysis?: boolean
  /** Set when an automation starts the task. The agent then gets only its folder and this note as context. */
  automation?: { name: string; note: string; isUnattended: boolean } & Pick<
    Automation,
    'allowedCalls' | 'allowedHosts'
  >
}

/**
 * Runs an agent task in the conversation's mode and folder. Resolves when the task has ended. Its progress arrives as
 * events, which update the task in the store.
 */
export async function runTask(conversationId: string, work: Work): Promise<void> {
  const conversation = conversationById(conversationId)
  const model = modelFor(work.automation ? undefined : conversation?.agentId)
  if (!conversation || !model || runIn(conversationId)) return
  const goal = work.checkpoint?.goal || work.goal
  const { createTask, setTaskError, changeTask } = useTaskStore.getState()
  const { userText, files, automation, onlyNeeded } = work
  const roleIds = work.checkpoint?.roleIds ?? work.roleIds
  const title = (automation?.name ?? goal).slice(0, 50)
  const taskId = createTask({ title, goal, modelId: model.model, conversationId, roleIds, onlyNeeded })
  void addTask(conversationId, { userText, files, title: automation?.name, task: taskById(taskId)! })
  const execute = async () => {
    const fields = automation
      ? automationFields(conversation, automation)
      : await requestFieldsFor(conversation, { ...work, goal }, await contextLengthOf(model))
    const request = { ...model, ...fields, taskId, userId: currentUserKey(), goal }
    return executeWhenSlotFree(
      request,
      roleIds ? executeAsTeam({ roleIds, onlyNeeded }) : hostApi.agent.execute,
    )
  }
  const answer = await execute().catch(startFailure)
  if (!answer) return // the user has stopped it, or the page is being reloaded
  flushAgentEvents()
  if (!answer.success) return setTaskError(taskId, answer.error)
  const task = taskById(taskId)
  if (task && !isOver(task)) changeTask(taskId, (task) => withResult(task, answer.data)) // the end event was lost
}

/** Returns the request's fields besides the goal, such as the context from the conversation. */
async function requestFieldsFor(conversation: ConversationPart, work: Work, length: number) {
  const { goal, files, checkpoint, reply, isAnalysis } = work
  const memories = await withTimeout(getCachedMemories(), undefined)
  return {
    mode: conversation.mode === 'team' ? 'craft' : conversation.mode, // a single agent continues a team's work
    ...taskSwitchFields(),
    ...agentTaskOptions(agentById(conversation.agentId)),
    memories: memories?.map(({ title, content }) => ({ title, content })),
    context: {
      ...(await taskContext(withoutQuestion(conversation, work), length, files)),
      ...(isAnalysis && { _debugMode: 'analysis-only' as const, goal }),
      checkpoint,
      reply,
    },
  }
}

/**
 * Removes the question from the context if it is in the conversation already, together with failed attempts to answer
 * it.
 */
function withoutQuestion(conversation: ConversationPart, { userText, checkpoint }: Work): ConversationPart {
  const { messages } = conversation
  const isFailedAttempt = (message: ChatMessage) =>
    message.role === 'assistant' && !checkpoint && missingResultReason(message) !== undefined
  const at = messages.findLastIndex((message) => !isFailedAttempt(message))
  const isAsked = userText === undefined && messages[at]?.role === 'user'
  return isAsked ? { ...conversation, messages: messages.slice(0, at) } : conversation
}

const automationFields = (
  { id, workspacePath }: ConversationPart,
  { note, isUnattended, allowedCalls, allowedHosts }: NonNullable<Work['automation']>,
) => ({
  mode: 'craft',
  context: {
    ...{ conversationId: id, workspacePath, conversationContext: note },
    ...{ isUnattended, allowedCalls, allowedHosts },
  },
})

/**
 * Returns the failure, or undefined when only the connection was lost: then the task continues, and the page is
 * reloaded.
 */
async function startFailure(cause: unknown): Promise<Failure | undefined> {
  const isConnected = await hostApi.agent.listRunning().catch(() => undefined)
  return isConnected && failure(cause, '任务执行异常')
}

type Answer = { success: boolean; result: string; ending?: TurnEnding }

const withResult = (task: AgentTask, { success, result, ending }: Answer): AgentTask =>
  withEnding({ ...task, result, hasFailed: !success }, ending)
