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

/** Drafts that were changed in this window and aren't stored yet. */
let changed: Record<string, () => string> = {}

/**
 * Stores changed drafts after a short delay, together with later changes. Drafts of other windows aren't overwritten.
 */
export function storeDrafts(drafts: Record<string, () => string>): void {
  const key = settingKey()
  changed = { ...changed, ...drafts }
  timer ??= setTimeout(() => {
    timer = undefined
    const latest = Object.entries(changed).map(([id, read]) => [id, read()] as const)
    changed = {}
    if (settingKey() !== key) return // another user has signed in
    const all = Object.entries({ ...storedDrafts(), ...Object.fromEntries(latest) })
    setSetting(key, JSON.stringify(Object.fromEntries(all.filter(([, text]) => text.trim()))))
  }, WRITE_DELAY_MS)
}
