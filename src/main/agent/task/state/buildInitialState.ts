import type { LLMMessage } from '../../../models/request/types'
import type { ClassificationResult } from '../../classify/classification'
import { startsWithGreeting } from '../../../../shared/goals/greeting'
import { onlyAsks } from '../../../../shared/goals/onlyAsks'
import { AGENT_RULES } from '../../prompts/agentRules'
import {
  CLOSE_OUT_DISCIPLINE,
  PATH_LOCATE_TEACHING,
  READ_BEFORE_EDIT_DISCIPLINE,
  TOOL_USE_DISCIPLINE,
} from '../../prompts/disciplines'
import type { TaskRunMetadata, TaskRunOptions } from '../TaskRunOptions'
import { type AgentConfig, type AgentState, emptyState } from './AgentState'

interface InitialStateOptions extends TaskRunOptions {
  taskId: string
  /** What differs from the default configuration, such as the model's name. */
  config?: Partial<AgentConfig>
  /** The texts of the skills that were chosen for the goal. */
  skillGuide?: string
}

export function buildInitialState(
  goal: string,
  options: InitialStateOptions,
  classification: ClassificationResult,
): AgentState {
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
    messages: firstMessages(goal, options),
    // Whoever has a share in the goal need not plan the whole.
    ...(assignment && { startNode: 'execute', mayEndInWords: assignment.mayEndInWords }),
    visionImagePaths: metadata.visionImagePaths ?? [],
    // Without an open step the execute node would have nothing to do.
    plan: [{ description: goal, status: 'pending' }],
    stepByStepMode: metadata.stepByStep ?? false,
    flesFormat: classification.docParams.format,
    pipelineStages: classification.pipeline.stages,
    enableQualityGate: classification.pipeline.enableQualityGate,
    enableAutoRetry: classification.pipeline.enableAutoRetry,
    complexityLevel: classification.complexity.level,
    category: classification.category,
    relatedToPrevious: classification.relatedToPrevious,
    docSubType: classification.docSubType,
    needsReflection: goal.length > 30 && !startsWithGreeting(goal),
    taskStartedAt: Date.now(),
  }
}

function firstMessages(
  goal: string,
  { metadata = {}, assignment, skillGuide = '' }: InitialStateOptions,
): LLMMessage[] {
  const messages: LLMMessage[] = [{ role: 'system', content: systemPrompt(goal, metadata, skillGuide) }]
  const recent = metadata.conversationMessages?.trim()
  if (recent)
    messages.push({
      role: 'system',
      content: `【本会话最近的对话（用于理解上下文，不是新的任务）】\n${recent}`,
    })
  const attachments = metadata.conversationContext?.trim()
  const order = assignment?.order ?? goal
  messages.push({ role: 'user', content: attachments ? `${order}\n\n${attachments}` : order })
  return messages
}

function systemPrompt(goal: string, metadata: TaskRunMetadata, skillGuide: string): string {
  const role = metadata.agentSystemPrompt?.trim()
  const memories = (metadata.memories ?? []).map(({ title, content }) => `- [${title}] ${content}`)
  const rules = [
    AGENT_RULES,
    PATH_LOCATE_TEACHING,
    TOOL_USE_DISCIPLINE,
    ...(onlyAsks(goal) ? [] : [READ_BEFORE_EDIT_DISCIPLINE, CLOSE_OUT_DISCIPLINE]),
  ].join('\n')
  return [
    role && `【你的角色设定（必须严格遵守）】\n${role}`,
    rules,
    memories.length > 0 && `【用户的长期记忆】\n${memories.join('\n')}`,
    skillGuide.trim(),
  ]
    .filter(Boolean)
    .join('\n\n')
}
