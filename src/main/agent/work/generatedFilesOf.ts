/*
 * Turns the records of a task's calls into a list of files, in the order in which they first
 * appear.
 */
import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import type { GeneratedFile, ToolExecutionRecord } from '../../../shared/agent/work'

/** Returns the files that a task has written and that still exist, without duplicates. */
export function generatedFilesOf(records: ToolExecutionRecord[]): GeneratedFile[] {
  const files = new Map<string, GeneratedFile>()
  for (const { changedFiles = [], addedFiles = [], document, beforeContent } of records) {
    for (const path of document ? [...changedFiles, document] : changedFiles) {
      // The first record that names an existing file decides its changeType, so a file that is
      // created and edited later stays 'added'.
      if (files.has(path) || !existsSync(path)) continue
      const isNew = beforeContent === null || path === document || addedFiles.includes(path)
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
  // The start of the name wins over the extension: Dockerfile.dev gives 'dockerfile', not 'dev'.
  const [kind] = /^(?:dockerfile|makefile)/.exec(name) ?? []
  return kind ?? /\.([a-z\d]+)$/.exec(name)?.[1] ?? 'file'
}
