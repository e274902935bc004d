import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { isRecord } from '../../../shared/record'
import { documentsFolder, userDataFolder } from '../../base/program/appFolders'
import { isFolder } from '../../base/files/fileEntry'
import { isSubPath } from '../../base/files/paths'
import { readJsonSync, writeJson } from '../../base/files/jsonFile'

let current: string | undefined

/** Returns the folder that the user opened last; the documents folder if that one no longer exists. */
export function getDefaultWorkspacePath(): string {
  return (current ??= savedFolder() ?? documentsWorkspace())
}

export async function setDefaultWorkspacePath(folder: string): Promise<void> {
  current = resolve(folder)
  await writeJson(savedFile(), { path: current, time: Date.now() })
}

function savedFile(): string {
  return join(userDataFolder(), 'default-workspace.json')
}

function savedFolder(): string | undefined {
  const path = readJsonSync(savedFile(), isSaved)?.path
  return path && isFolder(path) && !isSubPath(userDataFolder(), path) ? path : undefined
}

function isSaved(value: unknown): value is { path: string } {
  return isRecord(value) && typeof value.path === 'string'
}

/** Returns the folder for tasks whose user has chosen none, and creates it if needed. */
export function documentsWorkspace(): string {
  const folder = documentsFolder()
  try {
    mkdirSync(folder, { recursive: true }) // commands need an existing folder to start in
  } catch {
    // The first write into the folder reports the error.
  }
  return folder
}
