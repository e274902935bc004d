import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import packageFile from '../../package.json'
import { LocalAccounts } from './accounts/localAccounts'
import { Bridge } from './bridge/bridge'
import { installErrorCapture } from './cloud/clientErrors'
import { registerCloudOperations } from './cloud/cloudOperations'
import { openCloudService } from './localCloud/openCloudService'
import { migrateLegacyBrandData } from './records/formerBrandFolders'
import { createDesktopShell } from './shell/createDesktopShell'
import { PAGE_HOST } from './shell/pageServer'
import { registerProtectedStorage } from './shell/protectedStorage'
import { EncryptedSecrets } from './shell/secretStore'
import { endAll } from './shutdown'
import { userDataFolder } from './system/appFolders'
import { finishWrites } from './system/jsonFile'
import { adoptLoginSearchPath } from './system/loginSearchPath'
import { claimInstance } from './system/singleInstance'
import { writeStartupLog } from './system/startupLog'
import { MainWindow } from './windows/mainWindow'

const built = fileURLToPath(new URL('..', import.meta.url))
const say = (text: string) => void process.stdout.write(`${text}\n`)

/** From the first line to the usable window; the services that only tasks need load behind it. */
export async function startProgram(): Promise<void> {
  const folder = userDataFolder()
  let showWindow = () => {}
  let whereItIs = '已为你显示它的窗口。'
  const tellSecondStart = () => {
    showWindow()
    return `Quorvel 已经在运行。${whereItIs}`
  }
  const instance = await claimInstance(tellSecondStart, say)
  if (!instance) return
  installErrorCapture({ appVersion: packageFile.version })
  process.on('uncaughtException', (error) => writeStartupLog('UNCAUGHT', error.stack ?? error.message))
  process.on('unhandledRejection', (reason) =>
    writeStartupLog('UNHANDLED', reason instanceof Error ? (reason.stack ?? reason.message) : String(reason)),
  )
  await adoptLoginSearchPath()
  await migrateLegacyBrandData(folder)

  const bridge = new Bridge()
  const secrets = new EncryptedSecrets(folder, () =>
    say('这台电脑没有可用的密码保管服务：登录信息将加密保存在只有你能读取的文件里。'),
  )
  const accounts = new LocalAccounts(folder)
  const pageOrigins = [`http://${PAGE_HOST}`]
  const cloudService = openCloudService({
    accounts,
    secrets,
    userDataFolder: folder,
    pageOrigins,
    simulatedPayment: process.env.QUORVEL_SIMULATED_PAYMENT === '1',
  })
  cloudService.catch(() => {}) // told by the window, which waits for it
  const shell = createDesktopShell({
    userDataFolder: folder,
    pageFolder: join(built, 'page'),
    bridgeScript: join(built, 'bridge/bridge.js'),
    bridge,
    appVersion: packageFile.version,
    cloudService,
    announceAddress: (address) => {
      pageOrigins.push(new URL(address).origin)
      whereItIs = `没有显示器。请用这台电脑上的浏览器打开：\n\n  ${address}\n`
      say(whereItIs)
    },
  })
  registerProtectedStorage(bridge, secrets, shell)
  registerCloudOperations(bridge)

  const window = MainWindow.open(shell, bridge)
  const services = import('./services').then(({ startServices }) =>
    startServices({ bridge, shell, secrets, accounts, folder, window }),
  )
  let isEnding = false
  const end = async () => {
    if (isEnding) return
    isEnding = true
    await endAll({
      ...(await services.catch(() => ({}))),
      window: () => shell.close(),
      writes: finishWrites, // also of what the page stored last
      cloud: async () => (await cloudService).close(),
      instance: () => instance.release(),
    })
    process.exit()
  }
  shell.onAllClosed(end)
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, end)
  showWindow = () => void shell.mainWindow()?.restore()
  process.on('message', (message) => message === 'reload' && void shell.mainWindow()?.load('/')) // from `npm run dev`

  try {
    await window
    await services
  } catch (error) {
    writeStartupLog('START', error instanceof Error ? (error.stack ?? error.message) : String(error))
    console.error(error instanceof Error ? error.message : error)
    process.exitCode = 1
    await end()
  }
}
