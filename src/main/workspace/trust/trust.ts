import { join } from 'node:path'
import { nearestDecision, trustDecisions, TRUSTED_FOLDERS } from '../../../shared/folderTrust'
import { realPathOf } from '../../base/files/paths'
import { userDataFolder } from '../../base/program/appFolders'
import { RecordStore } from '../../storage/records/recordStore'
import { isMadeHere } from './isMadeHere'

/** What the user has said about a folder or the nearest one around it; undefined when they were never asked. */
export async function trustIn(folder: string): Promise<boolean | undefined> {
  const settings = new RecordStore(join(userDataFolder(), 'database')).collection('settings')
  const stored = await settings.findById(TRUSTED_FOLDERS)
  const decisions = trustDecisions(typeof stored?.value === 'string' ? stored.value : undefined)
  const places = decisions.map((decision) => ({ ...decision, folder: realPathOf(decision.folder) }))
  return nearestDecision(realPathOf(folder), places)?.isTrusted
}

/**
 * Whether the program may, by itself, start programs that a project brings along, such as its linter. Commands that the
 * user or the agent runs don't ask here: they have guards of their own.
 */
export async function mayRunProgramsOf(folder: string): Promise<boolean> {
  return (await trustIn(folder)) ?? isMadeHere(folder)
}
