import { mkdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { isRecord } from '../../../shared/record'
import { documentsFolder, userDataFolder } from '../../base/program/appFolders'
import { isFolder } from '../../base/files/fileEntry'
import { isSubPath } from '../../base/files/paths'
import { readJsonSync, writeJson } from '../../base/files/jsonFile'

let current: string | undefined

/** The folder that the user opened last, while it exists; else the documents folder. */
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

/** Where those work who have chosen no folder. */
export function documentsWorkspace(): string {
  const folder = documentsFolder()
  try {
    mkdirSync(folder, { recursive: true }) // a fresh account has none, and commands start in it
  } catch {
    // Whoever uses the folder says what is wrong with it.
  }
  return folder
}
