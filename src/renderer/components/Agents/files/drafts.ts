import { parseRecord } from '../../../../shared/record'
import { changeSetting, getSetting } from '../../../storage/settingsDb'

/** By file: what was typed and is not saved yet. It outlasts the program, however that ends. */
const DRAFTS = 'agent_file_drafts'

export function draftOf(fileName: string): string | undefined {
  const draft = parseRecord(getSetting(DRAFTS))?.[fileName]
  return typeof draft === 'string' ? draft : undefined
}

/** Without a text there is none any more. */
export function keepDraft(fileName: string, text?: string): void {
  if (draftOf(fileName) === text) return
  void changeSetting(DRAFTS, (stored) => JSON.stringify({ ...parseRecord(stored), [fileName]: text }))
}
