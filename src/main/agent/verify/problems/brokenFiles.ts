import { existsSync } from 'node:fs'
import { relative } from 'node:path'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { newFileErrors } from '../../calls/validation/newFileErrors'
import { touchedFiles } from '../../outcome/changesOf'
import type { Problem } from './openProblems'

/** A command that changes more files has unpacked or generated them. */
const mostWrittenAtOnce = 20

/** Finds files that the task has written and that their own language can't read. */
export async function brokenFiles(
  records: readonly ToolExecutionRecord[],
  workspacePath: string,
): Promise<Problem[]> {
  const written = records.filter(({ changedFiles = [] }) => changedFiles.length <= mostWrittenAtOnce)
  const problems: Problem[] = []
  for (const file of await touchedFiles(written)) {
    const errors = file.isChanged && existsSync(file.path) ? await newFileErrors(file) : []
    if (errors.length === 0) continue
    const cause = errors.join('；')
    problems.push({
      kind: 'doubt',
      fact: `${relative(workspacePath, file.path)} 有语法错误，无法使用`,
      cause,
    })
  }
  return problems
}
