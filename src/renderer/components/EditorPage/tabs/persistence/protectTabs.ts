import type { Workspace } from '../../../../../shared/hostApi/workspace'
import { saveOnLeave } from '../autoSave'
import { restoreUnsavedTexts } from './restoreUnsavedTexts'
import { watchOpenFiles } from './watchOpenFiles'
import { storeUnsavedTexts } from './storeUnsavedTexts'
import { persistSession } from './session'

/**
 * Starts what keeps tabs safe while the page is open: storing unsaved text, saving, following file changes
 * and restoring the last session. Returns the folder that had unsaved text.
 */
export function protectTabs(): Promise<Workspace | null> {
  storeUnsavedTexts()
  saveOnLeave()
  watchOpenFiles()
  // Text that can't be read now stays stored for the next start.
  const restored = restoreUnsavedTexts().catch(() => ({ tabIds: [], folder: null }))
  persistSession(restored.then(({ tabIds }) => tabIds))
  return restored.then(({ folder }) => folder)
}
