import type { Requirement, ToolExecutionRecord } from '../../../../shared/agent/work'
import { missedChanges } from '../../outcome/missedChanges'
import { brokenFiles } from './brokenFiles'
import { missingPlannedFiles } from './missingPlannedFiles'
import { scratchFiles } from './scratchFiles'
import { unansweredCalls } from './unansweredCalls'

/** A fact that may speak against ending the turn now. The model is told each one once. */
export interface Problem {
  /**
   * What it means if it still holds when the model ends its turn again. After a `failure` the work is unfinished. For a
   * `doubt` the model may have had a reason, so the user is only told. A `hint` was for the model alone.
   */
  kind: 'failure' | 'doubt' | 'hint'
  /** One sentence for the user. */
  fact: string
  /** The proof for the model. */
  cause: string
}

interface Work {
  records: readonly ToolExecutionRecord[]
  workspacePath: string
  /** The requirements of the plan that the model has worked on. */
  requirements: readonly Requirement[]
}

/** Returns the problems that the work has at the moment. */
export async function openProblems({ records, workspacePath, requirements }: Work): Promise<Problem[]> {
  const missing = await missingPlannedFiles(requirements, records, workspacePath)
  return [
    ...missedChanges(records, workspacePath).map((change) => ({ ...change, kind: 'failure' as const })),
    ...unansweredCalls(records, workspacePath),
    ...(await brokenFiles(records, workspacePath)),
    ...missing.map((file) => ({
      kind: 'doubt' as const,
      fact: `${file} 不存在`,
      cause: '计划里要写这个文件，而它从没有写过',
    })),
    ...scratchFiles(records, workspacePath),
  ]
}
