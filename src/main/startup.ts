import { join } from 'node:path'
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

/** From the first line to the usable window. What the window needs later loads when its page first asks for it. */
export async function startProgram(): Promise<void> {
  let shell: DesktopShell | undefined
  process.on('SIGUSR1', () => {}) // else any program of this user could have the runtime open its debugger
  const instance = await claimInstance(() => {
    if (shell && shell.windows().length > 0) void showMainWindow(shell)
    return `Quorvel 已经在运行。${shell?.isInTab() ? whereAddressIs() : '已为你显示它的窗口。'}`
  }, say).catch(tellUnusable)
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
  registerProtectedStorage(bridge, secrets, shell.windows)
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
  cloudService.catch(() => {}) // told by the window, which waits for it
  const core = { bridge, shell, secrets, accounts, folder, records, window }
  /** How they end: with nothing to do, as long as no page has wanted them. */
  let services: Promise<EndSteps> = Promise.resolve({})
  // Loading them keeps this process busy, so it waits until the page has been drawn.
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
    await window
    await started
  } catch (error) {
    await end(error)
  }
}

/** The address lets whoever has it consent to what the agent asks: a second start may be the agent's. */
function whereAddressIs(): string {
  const place = standardOutputPath()
  return `它的地址只在启动它的地方显示过${place ? `：${place}` : '。'}
如果找不到了，请先结束它，再重新启动：

  kill ${process.pid}
`
}

/** Nothing works without the user-data folder, not even the log. */
function tellUnusable(error: unknown): void {
  console.error(`无法使用数据文件夹 ${userDataFolder()}：${messageOf(error)}
请检查它的权限，或用环境变量 QUORVEL_USER_DATA 指定另一个文件夹。`)
  process.exitCode = 1
}

function tellFailure(error: unknown): void {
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

/** Ends the program after its last window, when it is told to, or for what has failed. */
function endOnce(
  shell: DesktopShell,
  instance: Instance,
  services: () => Promise<EndSteps>,
  closeCloud: () => Promise<void>,
): (failure: unknown) => Promise<void> {
  let isEnding = false
  const end = async (failure?: unknown) => {
    if (isEnding) return // what fails now was ended on purpose
    isEnding = true
    if (failure !== undefined) tellFailure(failure)
    instance.beginEnding()
    const begun = await withTimeout(
      services().catch(() => ({})),
      1000,
    ) // a browser may ask something before it opens
    await endAll({
      ...(begun === TIMED_OUT ? {} : begun),
      window: () => shell.close(),
      writes: finishWrites, // also of what the page stored last
      cloud: closeCloud,
      instance: () => instance.release(),
    })
    process.exit()
  }
  shell.onAllClosed(() => void end())
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void end())
  process.on('message', (message) => message === 'reload' && void shell.mainWindow()?.load('/')) // from `npm run dev`
  return end
}
