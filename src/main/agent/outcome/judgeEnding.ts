import type { TurnEnding } from '../../../shared/agent/ending'
import type { Requirement, ToolExecutionRecord } from '../../../shared/agent/work'
import type { OpenTask } from '../answers/writtenClosing'
import { CLOSING_TOOLS } from '../../tools/registry/toolNames'
import { type Declaration, declarationOf } from './declaration'
import { actionsOf, filesOf } from './evidence'

/** The facts from which the ending of a turn is determined. */
export interface TurnFacts {
  /** All calls of the task, including the closing calls. */
  records: readonly ToolExecutionRecord[]
  /** Only the calls of this turn, if it continues an earlier task. */
  latest?: readonly ToolExecutionRecord[]
  /** The requirements of the plan; empty if the goal wasn't split. */
  requirements: readonly Requirement[]
  /** Whether the turn has changed files in the end. */
  hasChanged: boolean
  /** The reason why the program ended the turn; undefined if the model ended it. */
  stop?: string
  /** One sentence for each failed change and each newly failing check. */
  faults: readonly string[]
  /** One sentence for each fact that speaks against the work, but for which the model may have had a reason. */
  doubts: readonly string[]
  /** Whether the project's own checks have passed after the last change. */
  hasPassedChecks: boolean
}

/**
 * Determines how a turn ended from the recorded calls, the checks and the model's closing call. The wording of the
 * answer is never considered.
 */
export function judgeEnding(facts: TurnFacts): TurnEnding {
  const { records, latest = records, requirements, stop, faults, doubts } = facts
  const declared = declarationOf(records)
  const isIncomplete = declared?.kind === 'incomplete'
  const open = requirements.filter(({ status }) => status !== 'done')
  const need = (isIncomplete && declared.need) || open.find((requirement) => requirement.need)?.need
  if (need) return { kind: 'waiting', need }

  const left = isIncomplete && open.length === 0 ? describeOpenTasks(declared.tasks) : []
  const reasons = [...left, ...open.map(describeRequirement), ...(stop ? [stop] : []), ...faults]
  if (reasons.length > 0) return { kind: 'unfinished', reasons: reasons.map(inOneLine) }
  if (doubts.length > 0) return { kind: 'answered', doubts: doubts.map(inOneLine) }

  const isRefused = latest.some(({ isDeclined, isLook }) => isDeclined && !isLook)
  if (actionsOf(latest).length === 0 && isRefused) return { kind: 'unfinished', reasons: [notAllowed] }
  return { kind: isDone(facts, declared) ? 'done' : 'answered' }
}

const inOneLine = (text: string) => text.replace(/\s+/g, ' ')

function isDone(
  { records, latest = records, requirements, hasChanged, hasPassedChecks }: TurnFacts,
  declared: Declaration | undefined,
): boolean {
  const hasRun = actionsOf(latest).some((action) => action.ran || filesOf(action).length === 0)
  if (!declared || !(hasChanged || hasRun)) return false
  // An answer may be the last of several planned requirements, or follow a change that wasn't worth a word.
  const isComplete = declared.kind === 'complete' || hasChanged || requirements.length > 0
  return isComplete && (hasPassedChecks || !endsInFailure(latest))
}

/** Whether the last command that did more than look has failed, and nothing has succeeded since. */
function endsInFailure(records: readonly ToolExecutionRecord[]): boolean {
  const isAction = ({ name, isLook }: ToolExecutionRecord) => !isLook && !CLOSING_TOOLS.has(name)
  const last = records.findLast((record) => isAction(record) && (record.success || record.ran))
  return last?.success === false || last?.hidesFailure === true
}

export const notAllowed = '没有得到你的同意，所以什么都没有做'

export function describeOpenTasks(tasks: OpenTask[]): string[] {
  if (tasks.length === 0) return ['模型说还没有做完']
  return tasks.map(({ task, why }) => (why ? `${task}：${why}` : task))
}

function describeRequirement({ title, reason }: Requirement): string {
  const why = reason?.split('\n')[0]?.slice(0, 200)
  return why ? `${title}：${why}` : `${title}：没有做`
}
