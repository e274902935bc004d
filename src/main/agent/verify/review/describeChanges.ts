/*
 * Compares the earlier text of each touched file with its present text and joins the diffs under
 * headings with workspace-relative paths. Each file is cut before the total is, so one huge file
 * can't crowd out the others.
 */
import { relative } from 'node:path'
import { lineDiff } from '../../../../shared/agent/lineDiff'
import { readTextOf } from '../../../tools/commands/projectFiles'
import type { AgentState } from '../../task/state/AgentState'
import { textsBefore } from '../project/textsBefore'

const maxFileLength = 12_000
const maxLength = 100_000
/** The number of unchanged lines that are shown around a change. */
const linesAround = 5

/** Returns what the task has changed in text files, as a diff. */
export async function describeChanges({ toolExecutions, workspacePath }: AgentState): Promise<string> {
  const parts: string[] = []
  for (const [path, before] of await textsBefore(toolExecutions)) {
    const now = readTextOf(path)
    // An unknown earlier text can't be compared, while null means a new file, whose lines all
    // count as added. A NUL character marks binary content.
    if (before === undefined || now === before || now.includes('\0')) continue
    const text = changedLines(before ?? '', now)
    const shown = text.length > maxFileLength ? `${text.slice(0, maxFileLength)}\n…（太长，后面省略）` : text
    parts.push(`──── ${relative(workspacePath, path)} ────\n${shown}`)
  }
  return parts.join('\n\n').slice(0, maxLength)
}

function changedLines(original: string, modified: string): string {
  const { lines } = lineDiff({ original, modified })
  const near = new Set<number>()
  for (const [at, { type }] of lines.entries())
    if (type !== 'equal') for (let by = -linesAround; by <= linesAround; by++) near.add(at + by)
  return lines
    .flatMap(({ prefix, content }, at) => {
      if (near.has(at)) return `${prefix}${content}`
      // Only the first hidden line after a shown block becomes a mark: a lone change at index 10
      // shows 5 to 15, and 16 turns into "…".
      return near.has(at - 1) ? '…' : []
    })
    .join('\n')
}
