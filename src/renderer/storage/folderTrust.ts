import { TRUSTED_FOLDERS } from '../../shared/folderTrust'
import { parseRecord } from '../../shared/record'
import { changeSetting } from './settingsDb'

/**
 * Stores whether the user trusts a folder. Trust also applies to subfolders; distrust only to the folder itself. Resolves
 * when the main process knows it, too.
 */
export async function setTrust(folder: string, isTrusted: boolean): Promise<void> {
  await changeSetting(TRUSTED_FOLDERS, (stored) =>
    JSON.stringify({ ...parseRecord(stored), [folder]: isTrusted }),
  )
  await window.hostApi?.database.findById('settings', TRUSTED_FOLDERS) // waits for earlier changes
}
