import type { AgentStep } from '../../../../../shared/agent/events'
import { isOver, type AgentTask } from '../../../../stores/tasks/agentTask'
import { isBeforeFailure, isRepeatedAtEnd } from '../../../../stores/tasks/outcome'
import { readRequirements } from './requirements/readRequirements'

type Told = { kind: 'text' | 'thinking' | 'requirements' } | { kind: 'note'; text: string }

/** How a step that is no tool call is shown; not at all when it says nothing new to the user. */
export function toldAs(task: AgentTask, at: number): Told | undefined {
  const step = task.steps[at]!
  const text = step.content.trim()
  if (isLine(step)) {
    const isNew =
      isForUser(step, task, at) && !isRepeatedAtEnd(step, task) && !isRepeated(task, at, isLasting)
    return isNew ? { kind: 'note', text } : undefined
  }
  // One that is still being written can't be read yet.
  if (mayListRequirements(step) && readRequirements(text)) return { kind: 'requirements' }
  if (saysNothing(text) && !step.metadata.isStreaming && at < task.steps.length - 1) return undefined
  if (isThought(step)) return { kind: 'thinking' }
  // A model that was sent back may only say the same once more, and so does the program then.
  if (text && isRepeated(task, at, isSaid)) return undefined
  return { kind: 'text' }
}

/** Some models begin with a bare heading such as 【分析】, or with brackets around nothing. */
const saysNothing = (text: string) =>
  text.length < 40 && !/[^\s()（）[\]{}【】]/.test(text.replace(/【[^】\n]{1,16}】/g, ''))

/** The program's own words, not the model's. */
const isLine = ({ metadata }: AgentStep) => metadata.isOperation || !metadata.streamGroupId
const isThought = (step: AgentStep) => groupOf(step).startsWith('graph-thinking')
/** Without the role's name, where a team is at work. */
const groupOf = ({ metadata }: AgentStep) => metadata.streamGroupId?.replace(/^team-[^/]*\//, '') ?? ''
/** What a model answers stays as it is. */
const mayListRequirements = (step: AgentStep) =>
  !step.metadata.isStreaming && (isThought(step) || /^(?:analyze|execute)$/.test(groupOf(step)))
const isSaid = (step: AgentStep) => step.type === 'stream' && !isLine(step) && !isThought(step)

/** Whether the last of its kind before it, since the agent has last done something, says the same. */
function isRepeated({ steps }: AgentTask, at: number, isKind: (step: AgentStep) => boolean): boolean {
  for (let before = at - 1; before >= 0 && steps[before]!.type !== 'tool_call'; before--)
    if (isKind(steps[before]!)) return steps[before]!.content.trim() === steps[at]!.content.trim()
  return false
}

/** Trouble, and what the program has decided or done to the user's files by itself. */
const staysTrue = /^(?:❌|⛔|🛑|⚠|ℹ|⏱|🏁|📌|📦|🔖|🧹 已|🎯 按任务类型)/u
/** That the program has corrected the model is between the two. */
const isCorrection = /已注入|你只输出|请据此继续|请让模型|拦截|熔断|守卫|^🛑 拒绝/u

const isLasting = (step: AgentStep) =>
  isLine(step) && staysTrue.test(step.content) && !isCorrection.test(step.content)

/** The status tells what the agent is about; how far a tool has come matters only while it is the newest. */
function isForUser(step: AgentStep, task: AgentTask, at: number): boolean {
  if (!step.metadata.isOperation || isLasting(step) || isBeforeFailure(step, at, task.steps)) return true
  return step.metadata.toolName !== undefined && !isOver(task) && at === task.steps.length - 1
}
