import { type ProjectCheck, projectChecks, type ToolExecutionRecord } from '../../../../shared/agent/work'
import { listOf } from '../../../../shared/record'
import { TASK_COMPLETE_TOOL } from '../../../tools/registry/toolNames'

/** Returns the checks that the user doesn't want, as the model has listed them in its closing call. */
export function skippedChecks(records: readonly ToolExecutionRecord[]): Set<ProjectCheck> {
  const named = records.flatMap(({ name, args }) =>
    name === TASK_COMPLETE_TOOL ? listOf(args.skipChecks) : [],
  )
  return new Set(projectChecks.filter((check) => named.includes(check)))
}
