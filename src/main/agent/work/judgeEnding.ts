import type { TurnEnding } from '../../../shared/agent/ending'
import type { Requirement, ToolExecutionRecord } from '../../../shared/agent/work'
import type { OpenTask } from '../answers/writtenClosing'
import { declarationOf } from './declaration'
import { actionsOf } from './evidence'

/** What is known for certain of a turn that has ended. */
export interface TurnFacts {
  /** All calls of the task, the closing ones included. */
  records: readonly ToolExecutionRecord[]
  /** Those of this turn alone, where it goes on with the task of an earlier one. */
  latest?: readonly ToolExecutionRecord[]
  /** What the goal was planned as; empty for one that was worked on as a whole. */
  requirements: readonly Requirement[]
  /** Why the program ended the turn, when the model didn't. */
  stop?: string
  /** One sentence each: changes that failed, and checks of the project that fail since. */
  faults: readonly string[]
}

/** Judges how a turn ended from records, checks and the model's closing call alone, never from how it words its answer. */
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
  const hasChanged = actions.some(({ changedFiles, document }) => changedFiles?.length || document)
  const isComplete = declared?.kind === 'complete' || (declared?.kind === 'answered' && hasChanged)
  // A planned requirement counts as done only once it was checked.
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
