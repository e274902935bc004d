import { getSetting, removeSetting } from '../../storage/settingsDb'

const RESET_DONE = 'quorvel_proxy_disabled_v1'

/** Applies the proxy from the settings. The setting of an earlier version is deleted once. */
export async function applyStoredProxy(setProxy: (rules: string) => Promise<unknown>): Promise<void> {
  if (localStorage.getItem(RESET_DONE) === null) {
    removeSetting('httpProxy')
    for (const key of ['httpProxy', 'mervane_httpProxy', 'rzd_httpProxy']) localStorage.removeItem(key)
    localStorage.setItem(RESET_DONE, '1')
    await setProxy('')
  }
  const rules = getSetting('httpProxy')
  if (rules?.trim()) await setProxy(rules)
}
