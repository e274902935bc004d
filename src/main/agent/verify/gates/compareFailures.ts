import { errorExcerpt } from '../checks/errorExcerpt'
import {
  explanationOf,
  hasOnlyKnownFailures,
  type NamedFailure,
  namesTests,
  newFailures,
} from '../project/knownFailures'

const maxNames = 10
const maxNameLength = 80
const maxExcerptLength = 1000

const listOf = (failures: NamedFailure[]): string[] =>
  failures.slice(0, maxNames).map(({ name }) => `  ✖ ${name.slice(0, maxNameLength)}`)

/** Lists the names of the failures in an output, or returns the output in short if it contains none. */
export function listFailures(output: string): string {
  return listOf(newFailures(output, '')).join('\n') || errorExcerpt(output, maxExcerptLength)
}

/**
 * Returns the part of a failed check's output that is new since the task began, or undefined if all failures are old.
 */
export function describeNewFailures(output: string, before: string): string | undefined {
  if (hasOnlyKnownFailures(output, before)) return undefined
  const added = newFailures(output, before)
  // Without names, new and old failures can't be distinguished.
  if (added.length === 0 || (!before && !namesTests(output))) return output
  const intro = before ? '任务开始前没有、现在才有的（其余的以前就有，不用修复）：' : '没有通过的：'
  const rest = explanationOf(added[0]!, output)
  return [intro, ...listOf(added), '', errorExcerpt(rest, maxExcerptLength)].join('\n')
}
