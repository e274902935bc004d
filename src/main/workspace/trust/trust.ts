import { join } from 'node:path'
import { nearestDecision, trustDecisions, TRUSTED_FOLDERS } from '../../../shared/folderTrust'
import { realPathOf } from '../../base/files/paths'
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
  return (await trustIn(folder)) ?? isMadeHere(folder)
}
