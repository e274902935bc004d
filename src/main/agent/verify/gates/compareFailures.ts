import { tellingPart } from '../checks/tellingPart'
import { type NamedFailure, newFailures, wasKnown } from '../project/knownFailures'

const mostNamed = 10
const longestName = 80
const longestRest = 1000

const listOf = (failures: NamedFailure[]): string[] =>
  failures.slice(0, mostNamed).map(({ name }) => `  ${name.slice(0, longestName)}`)

/** Lists the names of the failures in an output, or returns the output in short if it contains none. */
export function namesIn(output: string): string {
  return listOf(newFailures(output, '')).join('\n') || tellingPart(output, longestRest)
}

/**
 * Returns the part of a failed check's output that is new since the task began, or undefined if all failures are old.
 */
export function newPartOf(output: string, before: string): string | undefined {
  if (wasKnown(output, before)) return undefined
  const added = newFailures(output, before)
  // Without names, new and old failures can't be distinguished.
  if (!before || added.length === 0) return output
  const names = listOf(added)
  const rest = output.split('\n').slice(added[0]?.line).join('\n')
  const told = ['任务开始前没有、现在才有的（其余的以前就有，不用修复）：', ...names, '']
  return [...told, tellingPart(rest, longestRest)].join('\n')
}
