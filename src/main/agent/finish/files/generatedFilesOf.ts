/*
 * Gathers the paths named in call records into a map, so the list keeps the order of first
 * mention.
 */
import { existsSync } from 'node:fs'
import { basename, extname } from 'node:path'
import type { GeneratedFile, ToolExecutionRecord } from '../../../../shared/agent/work'

/** The files that a task wrote and that still exist, each once. */
export function generatedFilesOf(records: ToolExecutionRecord[]): GeneratedFile[] {
  const files = new Map<string, GeneratedFile>()
  for (const { changedFiles = [], document, beforeContent } of records) {
    for (const path of document ? [...changedFiles, document] : changedFiles) {
      if (files.has(path) || !existsSync(path)) continue
      // The first record that gets a path in decides its changeType, so a file created and edited
      // later stays 'added'. Makefile, without an extension, gets the type 'file'.
      files.set(path, {
        path,
        name: basename(path),
        type: extname(path).slice(1).toLowerCase() || 'file',
        changeType: beforeContent === null ? 'added' : 'modified',
      })
    }
  }
  return [...files.values()]
}
