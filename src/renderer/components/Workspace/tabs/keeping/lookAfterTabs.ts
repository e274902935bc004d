import type { Workspace } from '../../../../../shared/hostApi/workspace'
import { saveWhenLeft } from '../autoSave'
import { bringBackUnsavedTexts } from './bringBackUnsavedTexts'
import { followFiles } from './followFiles'
import { keepUnsavedTexts } from './keepUnsavedTexts'
import { keepSession } from './session'

/**
 * What goes on beside the typing for as long as the page lives: nothing typed gets lost, tabs follow their files and come
 * back with their folder. Answers the one in which unsaved text was left.
 */
export function lookAfterTabs(): Promise<Workspace | null> {
  keepUnsavedTexts()
  saveWhenLeft()
  followFiles()
  // What can't be read now stays for the next start.
  const broughtBack = bringBackUnsavedTexts().catch(() => ({ tabIds: [], folder: null }))
  keepSession(broughtBack.then(({ tabIds }) => tabIds))
  return broughtBack.then(({ folder }) => folder)
}
