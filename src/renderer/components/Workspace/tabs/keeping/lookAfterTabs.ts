import type { Workspace } from '../../../../../shared/hostApi/workspace'
import { saveWhenLeft } from '../autoSave'
import { bringBackUnsavedTexts } from './bringBackUnsavedTexts'
import { followFiles } from './followFiles'
import { keepUnsavedTexts } from './keepUnsavedTexts'
import { keepSession } from './session'

/**
 * Starts what keeps tabs safe while the page is open: storing unsaved text, saving, following file changes
 * and restoring the last session. Returns the folder that had unsaved text.
 */
export function lookAfterTabs(): Promise<Workspace | null> {
  keepUnsavedTexts()
  saveWhenLeft()
  followFiles()
  // Text that can't be read now stays stored for the next start.
  const broughtBack = bringBackUnsavedTexts().catch(() => ({ tabIds: [], folder: null }))
  keepSession(broughtBack.then(({ tabIds }) => tabIds))
  return broughtBack.then(({ folder }) => folder)
}
