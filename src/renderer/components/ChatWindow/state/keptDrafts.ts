import { isTextRecord, parseRecord } from '../../../../shared/record'
import { getCurrentUser } from '../../../services/session/authSession'
import { getSetting, setSetting } from '../../../storage/settingsDb'

const WRITE_DELAY_MS = 300

const settingKey = () => `quorvel_drafts:${getCurrentUser()?.id ?? 'anonymous'}`
let timer: ReturnType<typeof setTimeout> | undefined

/** What was typed and not sent, by conversation, of whoever is signed in: found after a restart, and by any browser. */
export function keptDrafts(): Record<string, string> {
  const drafts = parseRecord(getSetting(settingKey())) ?? {}
  return isTextRecord(drafts) ? drafts : {}
}

/** Not with each key: the next ones are written together. */
export function keepDrafts(read: () => Record<string, string>): void {
  const key = settingKey()
  timer ??= setTimeout(() => {
    timer = undefined
    if (settingKey() !== key) return // somebody else has signed in
    const drafts = Object.entries(read()).filter(([, text]) => text.trim())
    setSetting(key, JSON.stringify(Object.fromEntries(drafts)))
  }, WRITE_DELAY_MS)
}
