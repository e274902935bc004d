import { existsSync } from 'node:fs'
import { basename, relative } from 'node:path'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { createdIn } from '../../outcome/evidence'
import type { Problem } from './openProblems'

/** Matches usual names of temporary files: `__tmp_check.js`, `tmp-notes.txt`, `a.swp`, `_out.log`. */
const scratchName = /^(?:__tmp|tmp[-_.])|\.(?:tmp|swp)$|~$|^_[a-z\d_-]{0,12}\.(?:txt|log)$/i

/** Finds new files that look as if they were only needed during the work. The model decides whether to keep them. */
export function scratchFiles(records: readonly ToolExecutionRecord[], workspacePath: string): Problem[] {
  const names = [...createdIn(records)]
    .filter(([path, isNew]) => isNew && scratchName.test(basename(path)) && existsSync(path))
    .map(([path]) => relative(workspacePath, path))
    .filter((name) => !name.startsWith('..'))
  return names.map((name) => ({
    kind: 'hint',
    fact: name,
    cause: '这个新文件像是临时文件。它不属于成果时，请删掉',
  }))
}
