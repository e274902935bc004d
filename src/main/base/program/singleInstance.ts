import { createHash } from 'node:crypto'
import { lstat, mkdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { userDataFolder } from './appFolders'

const longestSilenceMs = 5000
const endingSign = '\0'

/** The lock that the only running program of a data folder holds. */
export interface Instance {
  /** From now on, another start waits until this program has ended, and then takes the lock. */
  beginEnding(): void
  release(): Promise<void>
}

/**
 * Makes this program the only one for its data folder. If another one is running, it calls its `onSecondStart` and
 * sends back a text, which is shown here with `show`. Then the result is undefined, and this program should exit.
 */
export async function claimInstance(
  onSecondStart: () => string | Promise<string>,
  show: (text: string) => void = () => {},
): Promise<Instance | undefined> {
  const folder = userDataFolder()
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const pidFile = join(folder, 'instance.pid')
  const claim = (address: string) => claimAddress(address, { onSecondStart, show, pidFile })
  const [usual = '', spare] = instanceAddresses(folder)
  if (!spare) return claim(usual)
  // A program that was started while the folder was full or read-only has the spare address.
  if ((await askRunningInstance(spare)) !== 'none') return claim(spare)
  return claim(usual).catch(() => claim(spare))
}

interface Claim {
  onSecondStart: () => string | Promise<string>
  show: (text: string) => void
  pidFile: string
}

async function claimAddress(
  address: string,
  { onSecondStart, show, pidFile }: Claim,
): Promise<Instance | undefined> {
  for (;;) {
    let isEnding = false
    const server = await listen(address, async () => {
      const text = isEnding ? '' : await onSecondStart()
      return isEnding ? endingSign : text // it may have begun to end meanwhile
    })
    if (server) {
      await writeFile(pidFile, String(process.pid)).catch(() => {}) // only used to name a program that doesn't respond
      return {
        beginEnding: () => (isEnding = true),
        release: () => new Promise((resolve) => server.close(() => resolve())),
      }
    }
    const answer = await askRunningInstance(address)
    if (answer === 'none') await clearAddress(address)
    else if (answer === 'silence') return void show(await silenceText(pidFile))
    else if (answer.text === endingSign) await wait(50)
    else return void show(answer.text)
  }
}

async function silenceText(pidFile: string): Promise<string> {
  const pid = await readFile(pidFile, 'utf8').catch(() => '')
  return `Quorvel 已经在运行，但没有响应。请先结束它${pid && `（进程 ${pid}）`}，再重新启动。`
}

/** Returns the address of the lock, and one for a data folder in which no socket can be created. */
function instanceAddresses(folder: string): string[] {
  const name = `quorvel-${createHash('sha256').update(folder).digest('hex').slice(0, 16)}`
  if (process.platform === 'win32') return [`\\\\.\\pipe\\${name}`]
  const inFolder = join(folder, 'instance.sock')
  const spare = join(tmpdir(), `${name}.sock`)
  return Buffer.byteLength(inFolder) < 100 ? [inFolder, spare] : [spare] // the length of a socket path is limited
}

function listen(address: string, reply: () => Promise<string>): Promise<Server | undefined> {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => {
      socket.on('error', () => {})
      void reply().then((text) => socket.end(text))
    })
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(undefined) : reject(error),
    )
    server.listen(address, () => resolve(server.unref()))
  })
}

/** Returns the text of the running program; "silence" if it doesn't respond, and "none" if there is none. */
function askRunningInstance(address: string): Promise<{ text: string } | 'silence' | 'none'> {
  return new Promise((resolve) => {
    const socket = connect(address)
    let text = ''
    socket.setTimeout(longestSilenceMs, () => {
      resolve('silence')
      socket.destroy()
    })
    socket.setEncoding('utf8').on('data', (part: string) => (text += part))
    // Windows refuses the connection to a program that an administrator has started.
    socket.once('error', ({ code }: NodeJS.ErrnoException) =>
      resolve(code === 'EPERM' || code === 'EACCES' ? 'silence' : 'none'),
    )
    socket.once('close', () => resolve({ text }))
  })
}

/**
 * Removes the socket of a killed program. A link serves as a lock, because several programs may start at once; unlike a
 * folder, it can also be created on a full disk.
 */
async function clearAddress(address: string): Promise<void> {
  if (process.platform === 'win32') return wait(50) // a pipe disappears with its program
  const turn = `${address}.clearing`
  try {
    await symlink(String(process.pid), turn)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    const since = await lstat(turn).then(
      ({ mtimeMs }) => mtimeMs,
      () => Date.now(),
    )
    if (Date.now() - since > 3000) await rm(turn, { recursive: true, force: true }) // earlier versions made a folder
    return wait(50)
  }
  try {
    if ((await askRunningInstance(address)) === 'none') await rm(address, { force: true })
  } finally {
    await rm(turn, { force: true })
  }
}
