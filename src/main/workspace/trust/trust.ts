import { join } from 'node:path'
import { isRecord } from '../../../shared/record'
import { nearestDecision, trustDecisions, TRUSTED_FOLDERS } from '../../../shared/folderTrust'
import { entryAt } from '../../base/files/fileEntry'
import { readJson, writeJson } from '../../base/files/jsonFile'
import { foldersUpFrom, realPathOf } from '../../base/files/paths'
import { userDataFolder } from '../../base/program/appFolders'
import { RecordStore } from '../../storage/records/recordStore'
import { isMadeHere } from './isMadeHere'

/** Returns the user's decision about a folder or its nearest parent; undefined if the user was never asked. */
export async function trustIn(folder: string): Promise<boolean | undefined> {
  const settings = new RecordStore(join(userDataFolder(), 'database')).collection('settings')
  const stored = await settings.findById(TRUSTED_FOLDERS)
  const decisions = trustDecisions(typeof stored?.value === 'string' ? stored.value : undefined)
  const places = decisions.map((decision) => ({ ...decision, folder: realPathOf(decision.folder) }))
  return nearestDecision(realPathOf(folder), places)?.isTrusted
}

/**
 * Whether the program may start programs that belong to a project, such as its linter, without being asked to.
 * Commands of the user or the agent don't call this function: they have their own checks.
 */
export async function mayRunProgramsOf(folder: string): Promise<boolean> {
  return (await trustIn(folder)) ?? isOwn(realPathOf(folder))
}

/** The folders of others, each with the time of its creation. */
type ForeignFolders = Record<string, number>

const foreignFile = () => join(userDataFolder(), 'foreign-folders.json')
const isForeignFolders = (value: unknown): value is ForeignFolders => isRecord(value)

/**
 * Whether a folder was made here. It stays foreign once it was found to be, because later commits in it can be the
 * agent's.
 */
async function isOwn(folder: string): Promise<boolean> {
  const known = (await readJson(foreignFile(), isForeignFolders)) ?? {}
  const isThere = (path: string) => known[path] !== undefined && known[path] === entryAt(path)?.birthtimeMs
  if (foldersUpFrom(folder).some(isThere)) return false
  if (isMadeHere(folder)) return true
  const createdAt = entryAt(folder)?.birthtimeMs
  if (createdAt === undefined) return false
  // Copies of projects, in which checks run, are soon deleted.
  const present = Object.entries(known).filter(([path]) => isThere(path))
  await writeJson(foreignFile(), { ...Object.fromEntries(present), [folder]: createdAt }).catch(() => {})
  return false
}
