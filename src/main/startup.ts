import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { serverConfig } from '../shared/serverConfig'
import packageFile from '../../package.json'
import { Bridge } from './bridge/bridge'
import { createDesktopShell } from './shell/createDesktopShell'
import { EncryptedSecrets } from './shell/secretStore'
import { userDataFolder } from './system/appFolders'
import { claimInstance } from './system/singleInstance'
import { writeStartupLog } from './system/startupLog'
import { MainWindow } from './windows/mainWindow'

const built = fileURLToPath(new URL('..', import.meta.url))

export async function startProgram(): Promise<void> {
  const folder = userDataFolder()
  let shown: (() => unknown) | undefined
  const instance = await claimInstance(() => shown?.())
  if (!instance) return console.log('Quorvel 已经在运行，已为你显示它的窗口。')
  const secrets = new EncryptedSecrets(folder, () => {})
  const bridge = new Bridge()
  const shell = createDesktopShell({
    userDataFolder: folder,
    pageFolder: join(built, 'page'),
    bridgeScript: join(built, 'bridge/bridge.js'),
    bridge,
    facts: () => ({
      platform: process.platform,
      versions: { app: packageFile.version, runtime: process.version, desktopShell: '' },
      serverConfig,
    }),
    isForeignCloud: () => false,
    announceAddress: (address) => console.log(address),
  })
  const main = await MainWindow.open(shell, bridge)
  shown = () => shell.mainWindow()?.restore()
  void secrets
  main.serve({ openFolder: async () => null, getRecent: async () => [], reopen: async () => false })
  writeStartupLog('START', 'ready')
}
