import type { AgentStep } from '../../../../../shared/agent/events'
import { isOver, type AgentTask } from '../../../../stores/tasks/agentTask'
import { isBeforeFailure, isRepeatedAtEnd } from '../../../../stores/tasks/outcome'
import { readRequirements } from './requirements/readRequirements'

type StepDisplay = { kind: 'text' | 'thinking' | 'requirements' } | { kind: 'note'; text: string }

/** Returns how to show a step that isn't a tool call, or undefined if it contains nothing new for the user. */
export function stepDisplay(task: AgentTask, at: number): StepDisplay | undefined {
  const step = task.steps[at]!
  const text = step.content.trim()
  if (isProgramNote(step)) {
    const isNew =
      isForUser(step, task, at) && !isRepeatedAtEnd(step, task) && !isRepeated(task, at, isLasting)
    return isNew ? { kind: 'note', text } : undefined
  }
  // Incomplete texts can't be parsed yet.
  if (mayListRequirements(step) && readRequirements(text)) return { kind: 'requirements' }
  if (isEmptyText(text) && !step.metadata.isStreaming && at < task.steps.length - 1) return undefined
  if (isThought(step)) return { kind: 'thinking' }
  // After a correction, the model often repeats its text, and the program its note.
  if (text && isRepeated(task, at, isSaid)) return undefined
  return { kind: 'text' }
}

/** Matches short texts that contain only a heading such as 【分析】, or empty brackets. */
const isEmptyText = (text: string) =>
  text.length < 40 && !/[^\s()（）[\]{}【】]/.test(text.replace(/【[^】\n]{1,16}】/g, ''))

/** Returns whether the text comes from the program, not from the model. */
const isProgramNote = ({ metadata }: AgentStep) => metadata.isOperation || !metadata.streamGroupId
const isThought = (step: AgentStep) => groupOf(step).startsWith('graph-thinking')
/** Returns the step's group without the prefix for a team role. */
const groupOf = ({ metadata }: AgentStep) => metadata.streamGroupId?.replace(/^team-[^/]*\//, '') ?? ''
/** Returns whether the text may contain a list of requirements. Answers are always shown as text. */
const mayListRequirements = (step: AgentStep) =>
  !step.metadata.isStreaming && (isThought(step) || /^(?:analyze|execute)$/.test(groupOf(step)))
const isSaid = (step: AgentStep) => step.type === 'stream' && !isProgramNote(step) && !isThought(step)

/** Returns whether the previous step of the same kind, since the last tool call, has the same text. */
function isRepeated({ steps }: AgentTask, at: number, isKind: (step: AgentStep) => boolean): boolean {
  for (let before = at - 1; before >= 0 && steps[before]!.type !== 'tool_call'; before--)
    if (isKind(steps[before]!)) return steps[before]!.content.trim() === steps[at]!.content.trim()
  return false
}

/** Matches problems, decisions of the program, and changes that it has made to the user's files. */
const lastingNote = /^(?:❌|⛔|🛑|⚠|ℹ|⏱|🏁|📌|📦|🔖|🧹 已|🎯 按任务类型)/u
/** Matches corrections that the program sends to the model. They aren't meant for the user. */
const isCorrection = /已注入|你只输出|请据此继续|请让模型|拦截|熔断|守卫|^🛑 拒绝/u

const isLasting = (step: AgentStep) =>
  isProgramNote(step) && lastingNote.test(step.content) && !isCorrection.test(step.content)

/** Returns whether a note of the program is shown. Progress of a tool is shown only while it is the newest step. */
function isForUser(step: AgentStep, task: AgentTask, at: number): boolean {
  if (!step.metadata.isOperation || isLasting(step) || isBeforeFailure(step, at, task.steps)) return true
  return step.metadata.toolName !== undefined && !isOver(task) && at === task.steps.length - 1
}
