import type { LLMMessage } from '../../../models/request/types'
import { AGENT_RULES } from '../../prompts/agentRules'
import { CLOSING_RULES } from '../../prompts/closingRules'
import type { TaskRunMetadata, TaskRunOptions } from '../TaskRunOptions'
import { type AgentConfig, type AgentState, emptyState } from './AgentState'

interface InitialStateOptions extends TaskRunOptions {
  taskId: string
  /** What differs from the default configuration, such as the model's name. */
  config?: Partial<AgentConfig>
  /** The texts of the skills that were chosen for the goal. */
  skillGuide?: string
}

export function buildInitialState(goal: string, options: InitialStateOptions): AgentState {
  const { metadata = {}, assignment } = options
  const state = emptyState()
  return {
    ...state,
    taskId: options.taskId,
    goal,
    workspacePath: options.workspacePath ?? '',
    allowedPaths: options.allowedPaths ?? [],
    conversationId: options.conversationId ?? '',
    config: { ...state.config, ...options.config },
    messages: firstMessages(assignment?.order ?? goal, metadata, options.skillGuide),
    mayEndInWords: assignment?.mayEndInWords ?? false,
    visionImagePaths: metadata.visionImagePaths ?? [],
    // Without an open step the execute node would have nothing to do.
    plan: [{ description: goal, status: 'pending' }],
    stepByStepMode: metadata.stepByStep ?? false,
    taskStartedAt: Date.now(),
  }
}

/**
 * The first message is the same for every goal of a conversation, so that services can cache it. What belongs to one
 * goal stands with that goal.
 */
function firstMessages(order: string, metadata: TaskRunMetadata, skillGuide = ''): LLMMessage[] {
  const {
    agentSystemPrompt = '',
    memories = [],
    conversationMessages = '',
    conversationContext = '',
  } = metadata
  const role = agentSystemPrompt.trim()
  const rules = [AGENT_RULES, CLOSING_RULES, role && `【你的角色设定（必须严格遵守）】\n${role}`]
  const recent = conversationMessages.trim()
  const known = memories.map(({ title, content }) => `- [${title}] ${content}`).join('\n')
  const goal = [order, conversationContext.trim(), known && `【用户的长期记忆】\n${known}`, skillGuide.trim()]
  const textOf = (parts: string[]) => parts.filter(Boolean).join('\n\n')
  return [
    { role: 'system', content: textOf(rules) },
    ...(recent
      ? [
          {
            role: 'system' as const,
            content: `【本会话最近的对话（用于理解上下文，不是新的任务）】\n${recent}`,
          },
        ]
      : []),
    { role: 'user', content: textOf(goal) },
  ]
}
