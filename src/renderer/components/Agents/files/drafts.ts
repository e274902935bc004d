import { parseRecord } from '../../../../shared/record'
import { changeSetting, getSetting } from '../../../storage/settingsDb'

/** The setting with unsaved changes by file name. They survive a restart or crash. */
const DRAFTS = 'agent_file_drafts'

export function draftOf(fileName: string): string | undefined {
  const draft = parseRecord(getSetting(DRAFTS))?.[fileName]
  return typeof draft === 'string' ? draft : undefined
}

/** Stores or, without a text, deletes the unsaved changes of a file. */
export function keepDraft(fileName: string, text?: string): void {
  if (draftOf(fileName) === text) return
  void changeSetting(DRAFTS, (stored) => JSON.stringify({ ...parseRecord(stored), [fileName]: text }))
}
