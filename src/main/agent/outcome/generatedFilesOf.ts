/*
 * Goes through the calls in order and keeps one entry for each path, so the first call that counts
 * for a file decides whether it is 'added' or 'modified'.
 */
import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import type { GeneratedFile, ToolExecutionRecord } from '../../../shared/agent/work'
import { filesOf } from './evidence'

/** Returns the files that a task has written and that still exist, without duplicates and without those it only moved. */
export function generatedFilesOf(records: ToolExecutionRecord[]): GeneratedFile[] {
  const files = new Map<string, GeneratedFile>()
  for (const record of records) {
    const { addedFiles = [], movedFiles = [], documents = [], beforeContent } = record
    // Applies to this call only: if another call writes the moved file, it is listed after all.
    const moved = new Set(movedFiles)
    for (const path of filesOf(record)) {
      if (files.has(path) || moved.has(path) || !existsSync(path)) continue
      const isNew = beforeContent === null || documents.includes(path) || addedFiles.includes(path)
      files.set(path, {
        path,
        name: basename(path),
        type: detectFileType(path),
        changeType: isNew ? 'added' : 'modified',
      })
    }
  }
  return [...files.values()]
}

function detectFileType(path: string): string {
  const name = basename(path).toLowerCase()
  // Checked before the extension, so that 'Dockerfile.dev' gives 'dockerfile' and not 'dev'.
  const [kind] = /^(?:dockerfile|makefile)/.exec(name) ?? []
  return kind ?? /\.([a-z\d]+)$/.exec(name)?.[1] ?? 'file'
}
