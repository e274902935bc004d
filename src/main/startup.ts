import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import packageFile from '../../package.json'
import { messageOf } from '../shared/result'
import { LocalAccounts } from './cloud/accounts/localAccounts'
import { Bridge } from './bridge/bridge'
import { installErrorCapture } from './cloud/client/clientErrors'
import { registerCloudOperations } from './cloud/client/registerCloudOperations'
import { migrateLegacyBrandData } from './storage/records/migrateLegacyBrandData'
import { createDesktopShell } from './desktop/createDesktopShell'
import type { DesktopShell } from './desktop/DesktopShell'
import { PAGE_HOST } from './desktop/browser/pageServer'
import { registerRecordOperations } from './storage/registerRecordOperations'
import { registerProtectedStorage } from './storage/secrets/registerProtectedStorage'
import { EncryptedSecrets } from './storage/secrets/secretStore'
import { endAll } from './shutdown'
import { userDataFolder } from './base/program/appFolders'
import { standardOutputPath } from './base/program/standardOutputPath'
import { finishWrites } from './base/files/jsonFile'
import { claimInstance, type Instance } from './base/program/singleInstance'
import { writeStartupLog } from './base/program/startupLog'
import { TIMED_OUT, withTimeout } from './base/processes/withTimeout'
import { openMainWindow, showMainWindow } from './desktop/windows/mainWindow'

const built = fileURLToPath(new URL('..', import.meta.url))
const say = (text: string) => void process.stdout.write(`${text}\n`)
const longestDrawingMs = 2000
const longestShowingMs = 3000

/**
 * Opens the main window, and then starts the services. Only what the window needs for its first picture is loaded
 * before it opens. Only one program runs for each user-data folder; a second start shows the first one's window.
 */
export async function startProgram(): Promise<void> {
  let shell: DesktopShell | undefined
  process.on('SIGUSR1', () => {}) // by default, Node opens its debugger, which any program of this user could then use
  const instance = await claimInstance(async () => {
    if (shell && shell.windows().length > 0) await withTimeout(showOrEnd(shell), longestShowingMs)
    return `Quorvel 已经在运行。${shell?.isInTab() ? whereAddressIs() : '已为你显示它的窗口。'}`
  }, say).catch(reportUnusableFolder)
  if (!instance) return
  captureErrors()

  const folder = userDataFolder()
  await migrateLegacyBrandData(folder)
  const bridge = new Bridge()
  const pageOrigins = [`http://${PAGE_HOST}`]
  shell = createDesktopShell({
    userDataFolder: folder,
    pageFolder: join(built, 'page'),
    bridgeScript: join(built, 'bridge/bridge.js'),
    bridge,
    appVersion: packageFile.version,
    cloudService: () => cloudService,
    announceAddress: (address, reason) => {
      pageOrigins.push(new URL(address).origin)
      say(`${reason}。请用这台电脑上的浏览器打开：\n\n  ${address}\n`)
    },
  })
  await shell.prepare()
  const window = openMainWindow(shell)

  const secrets = new EncryptedSecrets(folder, () =>
    say('这台电脑没有可用的密码保管服务：登录信息将加密保存在只有你能读取的文件里。'),
  )
  const accounts = new LocalAccounts(folder)
  registerProtectedStorage(bridge, secrets, shell)
  const records = registerRecordOperations(bridge, folder)
  registerCloudOperations(bridge)
  const cloudService = Promise.all([
    import('./cloud/local/openCloudService'),
    import('./models/choice/createCompleteChat'),
  ]).then(([{ openCloudService }, { createCompleteChat }]) =>
    openCloudService({
      accounts,
      secrets,
      userDataFolder: folder,
      completeChat: createCompleteChat(),
      pageOrigins,
      simulatedPayment: process.env.QUORVEL_SIMULATED_PAYMENT === '1',
    }),
  )
  cloudService.catch(() => {}) // the window waits for it too, and reports the error
  const core = { bridge, shell, secrets, accounts, folder, records, window }
  /** The steps that end the services; none until they are started. */
  let services: Promise<EndSteps> = Promise.resolve({})
  // The page's first call that needs a service starts all of them. Loading them keeps this process busy, so it waits
  // until the page has been drawn.
  const started = bridge.unhandledCall
    .then(() => withTimeout(core.shell.pageShown, longestDrawingMs))
    .then(() => (services = import('./services').then(({ startServices }) => startServices(core))))

  const end = endOnce(
    shell,
    instance,
    () => services,
    async () => (await cloudService).close(),
  )
  try {
    await Promise.all([window, started])
  } catch (error) {
    await end(error)
  }
}

/** Shows the main window. If that fails, the browser has just been killed, and this program is about to end, too. */
async function showOrEnd(shell: DesktopShell): Promise<void> {
  await showMainWindow(shell).catch(() => wait(longestShowingMs))
}

/**
 * Returns where the address was printed, but not the address itself: the agent may have started the program again, and
 * with the address it could answer its own questions to the user.
 */
function whereAddressIs(): string {
  const place = standardOutputPath()
  return `它的地址只在启动它的地方显示过${place ? `：${place}` : '。'}
如果找不到了，请先结束它，再重新启动：

  kill ${process.pid}
`
}

/** Reports the error only in the terminal, because the log is in the same folder. */
function reportUnusableFolder(error: unknown): void {
  console.error(`无法使用数据文件夹 ${userDataFolder()}：${messageOf(error)}
请检查它的权限，或用环境变量 QUORVEL_USER_DATA 指定另一个文件夹。`)
  process.exitCode = 1
}

function reportFailure(error: unknown): void {
  writeStartupLog('START', error)
  console.error(messageOf(error))
  process.exitCode = 1
}

function captureErrors(): void {
  installErrorCapture({ appVersion: packageFile.version })
  process.on('uncaughtException', (error) => writeStartupLog('UNCAUGHT', error))
  process.on('unhandledRejection', (reason) => writeStartupLog('UNHANDLED', reason))
}

type EndSteps = Record<string, () => unknown>

/**
 * Ends the program when its last window is closed, or when the system asks it to. Returns a function that ends it
 * because of an error.
 */
function endOnce(
  shell: DesktopShell,
  instance: Instance,
  services: () => Promise<EndSteps>,
  closeCloud: () => Promise<void>,
): (failure: unknown) => Promise<void> {
  let isEnding = false
  const end = async (failure?: unknown) => {
    if (isEnding) return // an error now is a result of ending
    isEnding = true
    if (failure !== undefined) reportFailure(failure)
    instance.beginEnding()
    // The services are not complete before the window is open, and the browser may first ask the user something.
    const started = await withTimeout(
      services().catch(() => ({})),
      1000,
    )
    await endAll({
      ...(started === TIMED_OUT ? {} : started),
      window: () => shell.close(),
      writes: finishWrites, // after the window, whose page stores its last changes
      cloud: closeCloud,
      instance: () => instance.release(),
    })
    process.exit()
  }
  shell.onAllClosed(() => void end())
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void end())
  process.on('disconnect', () => void end()) // the development server or test that has started it is gone
  process.on('message', (message) => message === 'reload' && void shell.mainWindow()?.load('/')) // from `npm run dev`
  return end
}
