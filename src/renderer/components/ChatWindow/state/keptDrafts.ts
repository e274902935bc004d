import { isTextRecord, parseRecord } from '../../../../shared/record'
import { currentUserKey } from '../../../services/session/currentUserKey'
import { getSetting, setSetting } from '../../../storage/settingsDb'

const WRITE_DELAY_MS = 300

const settingKey = () => `quorvel_drafts:${currentUserKey()}`
let timer: ReturnType<typeof setTimeout> | undefined

/** What was typed and not sent, by conversation, of whoever is signed in: found after a restart, and by any browser. */
export function keptDrafts(): Record<string, string> {
  const drafts = parseRecord(getSetting(settingKey())) ?? {}
  return isTextRecord(drafts) ? drafts : {}
}

/** Changed here and not written yet. */
let changed: Record<string, () => string> = {}

/** Not with each key: the next ones are written together. Those of other windows stay as they are. */
export function keepDrafts(drafts: Record<string, () => string>): void {
  const key = settingKey()
  changed = { ...changed, ...drafts }
  timer ??= setTimeout(() => {
    timer = undefined
    const latest = Object.entries(changed).map(([id, read]) => [id, read()] as const)
    changed = {}
    if (settingKey() !== key) return // somebody else has signed in
    const all = Object.entries({ ...keptDrafts(), ...Object.fromEntries(latest) })
    setSetting(key, JSON.stringify(Object.fromEntries(all.filter(([, text]) => text.trim()))))
  }, WRITE_DELAY_MS)
}
