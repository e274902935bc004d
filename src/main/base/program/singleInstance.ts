import { createHash } from 'node:crypto'
import { mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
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
  onSecondStart: () => string,
  show: (text: string) => void = () => {},
): Promise<Instance | undefined> {
  const folder = userDataFolder()
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const address = instanceAddress(folder)
  const pidFile = join(folder, 'instance.pid')
  for (;;) {
    let isEnding = false
    const server = await listen(address, () => (isEnding ? endingSign : onSecondStart()))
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

function instanceAddress(folder: string): string {
  const name = `quorvel-${createHash('sha256').update(folder).digest('hex').slice(0, 16)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  const inFolder = join(folder, 'instance.sock')
  return Buffer.byteLength(inFolder) < 100 ? inFolder : join(tmpdir(), `${name}.sock`) // the length of a socket path is limited
}

function listen(address: string, onSecondStart: () => string): Promise<Server | undefined> {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => {
      socket.on('error', () => {})
      socket.end(onSecondStart())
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
    socket.once('error', () => resolve('none'))
    socket.once('close', () => resolve({ text }))
  })
}

/** Removes the socket of a killed program. A folder serves as a lock, because several programs may start at once. */
async function clearAddress(address: string): Promise<void> {
  const turn = `${address}.clearing`
  try {
    await mkdir(turn)
  } catch {
    const since = await stat(turn).then(
      ({ mtimeMs }) => mtimeMs,
      () => Date.now(),
    )
    if (Date.now() - since > 3000) await rm(turn, { recursive: true, force: true })
    return wait(50)
  }
  try {
    if ((await askRunningInstance(address)) === 'none') await rm(address, { force: true })
  } finally {
    await rm(turn, { recursive: true, force: true })
  }
}
