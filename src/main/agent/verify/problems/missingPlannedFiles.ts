/*
 * Compares the plan with the work and the disk: candidates are dropped by name, then by path,
 * before the whole workspace is searched.
 */
import { existsSync } from 'node:fs'
import { basename, resolve } from 'node:path'
import type { Requirement, ToolExecutionRecord } from '../../../../shared/agent/work'
import { findFilesNamed } from '../../../workspace/locate/findFilesNamed'
import { filesOf } from '../../outcome/evidence'

/** Returns files that the plan names, that the task has never touched, and that exist nowhere in the project. */
export async function missingPlannedFiles(
  requirements: readonly Requirement[],
  records: readonly ToolExecutionRecord[],
  workspacePath: string,
): Promise<string[]> {
  // Only names are compared, so writing `src/a.ts` also settles a planned `lib/a.ts`.
  const touched = new Set(records.flatMap(filesOf).map((path) => basename(path)))
  const planned = new Set(requirements.flatMap(({ targetFiles = [] }) => targetFiles))
  const absent = [...planned].filter(
    (file) => !touched.has(basename(file)) && !existsSync(resolve(workspacePath, file)),
  )
  if (absent.length === 0 || !workspacePath) return []
  const names = absent.map((file) => basename(file))
  const elsewhere = await findFilesNamed(names, workspacePath)
  // A name without an entry in the result gives `undefined`, not 0, and so isn't reported.
  return absent.filter((file) => elsewhere.get(basename(file))?.length === 0)
}
