import { isEditorWindow } from '../../../editorWindow'
import { isTextRecord, parseRecord } from '../../../../shared/record'
import { currentUserKey } from '../../../services/session/currentUserKey'
import { getSetting, setSetting } from '../../../storage/settingsDb'

const WRITE_DELAY_MS = 300

/** The key of the draft in an unused conversation. The window's next unused conversation takes it over. */
export const unusedKey = () => (isEditorWindow() ? 'new beside the editor' : 'new')

const settingKey = () => `quorvel_drafts:${currentUserKey()}`
let timer: ReturnType<typeof setTimeout> | undefined

/**
 * Returns the signed-in user's stored drafts, by conversation. They survive a restart and are shared by all browsers.
 */
export function storedDrafts(): Record<string, string> {
  const drafts = parseRecord(getSetting(settingKey())) ?? {}
  return isTextRecord(drafts) ? drafts : {}
}

/** Drafts that were changed in this window and aren't stored yet, and the setting that they belong to. */
let changed: Record<string, () => string> = {}
let changedKey = ''

/**
 * Stores changed drafts after a short delay, together with later changes. Drafts of other windows aren't overwritten.
 */
export function storeDrafts(drafts: Record<string, () => string>): void {
  changed = { ...changed, ...drafts }
  changedKey = settingKey()
  timer ??= setTimeout(write, WRITE_DELAY_MS)
}

function write(): void {
  clearTimeout(timer)
  timer = undefined
  const latest = Object.entries(changed).map(([id, read]) => [id, read()] as const)
  changed = {}
  if (latest.length === 0 || settingKey() !== changedKey) return // another user has signed in
  const all = Object.entries({ ...storedDrafts(), ...Object.fromEntries(latest) })
  setSetting(changedKey, JSON.stringify(Object.fromEntries(all.filter(([, text]) => text.trim()))))
}

window.addEventListener('beforeunload', write) // before the settings are written
