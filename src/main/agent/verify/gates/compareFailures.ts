import { tellingPart } from '../checks/tellingPart'
import { type NamedFailure, newFailures, wasKnown } from '../project/knownFailures'

const mostNamed = 10
const longestName = 80
const longestRest = 1000

const listOf = (failures: NamedFailure[]): string[] =>
  failures.slice(0, mostNamed).map(({ name }) => `  ${name.slice(0, longestName)}`)

/** Names what fails; where nothing can be named, the output tells it. */
export function namesIn(output: string): string {
  return listOf(newFailures(output, '')).join('\n') || tellingPart(output, longestRest)
}

/** What of a failed check's output is new since the task began; undefined when all of it is old. */
export function newPartOf(output: string, before: string): string | undefined {
  if (wasKnown(output, before)) return undefined
  const added = newFailures(output, before)
  // Without one that can be named there is nothing to tell apart.
  if (!before || added.length === 0) return output
  const names = listOf(added)
  const rest = output.split('\n').slice(added[0]?.line).join('\n')
  const told = ['任务开始前没有、现在才有的（其余的以前就有，不用修复）：', ...names, '']
  return [...told, tellingPart(rest, longestRest)].join('\n')
}
