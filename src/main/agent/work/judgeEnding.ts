import type { TurnEnding } from '../../../shared/agent/ending'
import type { Requirement, ToolExecutionRecord } from '../../../shared/agent/work'
import type { OpenTask } from '../answers/writtenClosing'
import { declarationOf } from './declaration'
import { actionsOf, filesOf } from './evidence'

/** The facts from which the ending of a turn is determined. */
export interface TurnFacts {
  /** All calls of the task, including the closing calls. */
  records: readonly ToolExecutionRecord[]
  /** Only the calls of this turn, if it continues an earlier task. */
  latest?: readonly ToolExecutionRecord[]
  /** The requirements of the plan; empty if the goal wasn't split. */
  requirements: readonly Requirement[]
  /** The reason why the program ended the turn; undefined if the model ended it. */
  stop?: string
  /** One sentence for each failed change and each newly failing check. */
  faults: readonly string[]
}

/**
 * Determines how a turn ended from the recorded calls, the checks and the model's closing call. The wording of the
 * answer is never considered.
 */
export function judgeEnding({
  records,
  latest = records,
  requirements,
  stop,
  faults,
}: TurnFacts): TurnEnding {
  const declared = declarationOf(records)
  const isIncomplete = declared?.kind === 'incomplete'
  const open = requirements.filter(({ status }) => status !== 'done')
  const need = (isIncomplete && declared.need) || open.find((requirement) => requirement.need)?.need
  if (need) return { kind: 'waiting', need }

  const left = isIncomplete && open.length === 0 ? describeOpenTasks(declared.tasks) : []
  const reasons = [...left, ...open.map(describeRequirement), ...(stop ? [stop] : []), ...faults]
  if (reasons.length > 0)
    return { kind: 'unfinished', reasons: reasons.map((reason) => reason.replace(/\s+/g, ' ')) }

  const actions = actionsOf(latest)
  if (actions.length === 0 && latest.some(({ isDeclined, isLook }) => isDeclined && !isLook))
    return { kind: 'unfinished', reasons: [notAllowed] }
  const hasChanged = actions.some((action) => filesOf(action).length > 0)
  const isComplete = declared?.kind === 'complete' || (declared?.kind === 'answered' && hasChanged)
  // Planned requirements were already checked one by one.
  const isDone = actions.length > 0 && (isComplete || requirements.length > 0)
  return { kind: isDone ? 'done' : 'answered' }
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
