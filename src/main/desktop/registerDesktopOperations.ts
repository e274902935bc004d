import { deployment } from '../../shared/deployment'
import type { AppSettingsApi } from '../../shared/hostApi/shell'
import { failure } from '../../shared/result'
import type { Bridge } from '../bridge/bridge'
import type { DesktopShell } from './DesktopShell'
import { checkForUpdate } from './system/checkForUpdate'

interface DesktopServices {
  shell: DesktopShell
  appVersion: string
  readSiteIcon(url: string): Promise<string>
  sandbox: Pick<AppSettingsApi, 'getSandbox' | 'setSandbox'>
}

/** Registers operations about the desktop: opening at login, the proxy, the sandbox, opening addresses, and updates. */
export function registerDesktopOperations(
  bridge: Bridge,
  { shell, appVersion, readSiteIcon, sandbox }: DesktopServices,
): void {
  const opensAtLogin = () => shell.loginItem.get().catch(() => false)
  bridge.handle('appSettings', {
    ...sandbox,
    getLoginItem: opensAtLogin,
    setLoginItem: async (enabled) => {
      await shell.loginItem.set(enabled).catch(() => {}) // the result shows whether it has worked
      return opensAtLogin()
    },
    setProxy: (rules) => shell.setProxy(String(rules)),
  })
  bridge.handle('preview', {
    readSiteIcon: (url) => readSiteIcon(url),
    openExternal: (url) =>
      shell.openAddress(url).then(
        () => ({ success: true }),
        (error: unknown) => failure(error, '无法打开'),
      ),
  })
  bridge.handle('updater', { check: () => checkForUpdate(deployment.updateFeedUrl, appVersion) })
}
