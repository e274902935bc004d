/*
 * Gives pages access to a limited set of the encrypted texts and tells the other windows about
 * each change. Reading returns what is available now, and an event follows once the rest can be
 * read.
 */
import type { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import type { EncryptedSecrets } from './secretStore'

const pageKeys = new Set([
  'server_device_id',
  'server_jwt_token',
  'auth_session',
  'ai_api_key',
  'hosted_model',
])

/** Whether a page may use this key. The main process keeps its own secrets in the same store. */
function isPageKey(key: string): boolean {
  // One entry exists for each custom model, so these keys are recognised by their prefix.
  return pageKeys.has(key) || key.startsWith('custom_model:')
}

interface Shell {
  windows(): ShellWindow[]
  messageBox(question: { text: string; detail: string; buttons: string[] }): Promise<number | null>
}

export function registerProtectedStorage(bridge: Bridge, secrets: EncryptedSecrets, shell: Shell): void {
  // A null text tells the windows that the entry was removed.
  const notifyOthers = (key: string, text: string | null) => {
    for (const window of shell.windows()) {
      if (window !== bridge.callingWindow())
        bridge.send(window, 'protectedStorage', 'onChanged', { key, text })
    }
  }
  const check = (key: string) => {
    if (!isPageKey(key)) throw new Error(`不能保存这一项：${key}`)
  }
  bridge.handle('protectedStorage', {
    async getAll() {
      const { texts, isComplete } = await secrets.readableNow()
      const window = bridge.callingWindow()
      // The window is remembered before waiting, since the user may take long to answer the
      // system. The event carries no texts; the page has to ask for them again.
      if (!isComplete && window)
        void secrets.all().then(() => bridge.send(window, 'protectedStorage', 'onReadable'))
      return {
        entries: Object.fromEntries(Object.entries(texts).filter(([key]) => isPageKey(key))),
        isComplete,
      }
    },
    async set(key, text) {
      check(key)
      // The others are told only afterwards, so a change that was rejected is not announced.
      await secrets.set(key, String(text))
      notifyOthers(key, String(text))
    },
    async remove(key) {
      check(key)
      await secrets.remove(key)
      notifyOthers(key, null)
    },
    openAgain: () => secrets.openAgain(),
    async replaceUnreadable() {
      const choice = await shell.messageBox({
        text: '重新开始保存登录信息和密钥？',
        detail:
          '以前保存的读不到了，要重新登录、重新填写模型服务的密钥。对话、设置和文件都不受影响。原来的保管文件会留在数据文件夹里。',
        buttons: ['取消', '重新开始'],
      })
      // The answer is the index of the button: 1 starts again, while 0 or null leaves everything
      // as it is.
      if (choice === 1) await secrets.replaceUnreadable()
    },
  })
}
