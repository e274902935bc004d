import type { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import type { SecretStore } from './secretStore'

const pageKeys = new Set([
  'server_device_id',
  'server_jwt_token',
  'auth_session',
  'ai_api_key',
  'hosted_model',
])

/** Whether a page may use this key. The main process keeps its own secrets in the same store. */
function isPageKey(key: string): boolean {
  return pageKeys.has(key) || key.startsWith('custom_model:')
}

export function registerProtectedStorage(
  bridge: Bridge,
  secrets: SecretStore,
  windows: () => ShellWindow[],
): void {
  const notifyOthers = (key: string, text: string | null) => {
    for (const window of windows()) {
      if (window !== bridge.callingWindow())
        bridge.send(window, 'protectedStorage', 'onChanged', { key, text })
    }
  }
  const check = (key: string) => {
    if (!isPageKey(key)) throw new Error(`不能保存这一项：${key}`)
  }
  bridge.handle('protectedStorage', {
    getAll: async () =>
      Object.fromEntries(Object.entries(await secrets.all()).filter(([key]) => isPageKey(key))),
    async set(key, text) {
      check(key)
      await secrets.set(key, String(text))
      notifyOthers(key, String(text))
    },
    async remove(key) {
      check(key)
      await secrets.remove(key)
      notifyOthers(key, null)
    },
  })
}
