import { createHash } from 'node:crypto'
import { mkdir, rm, stat } from 'node:fs/promises'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { userDataFolder } from './appFolders'

/** Held by the one running program of a user-data folder. */
export interface Instance {
  release(): Promise<void>
}

/**
 * Makes this the one running program of its user-data folder. When there is one already, its `onSecondStart`
 * runs and gives the text for the user here, and the answer is undefined: this one should end.
 */
export async function claimInstance(
  onSecondStart: () => string,
  say: (text: string) => void = () => {},
): Promise<Instance | undefined> {
  const folder = userDataFolder()
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const address = instanceAddress(folder)
  for (;;) {
    const server = await listen(address, onSecondStart)
    if (server) return { release: () => new Promise((resolve) => server.close(() => resolve())) }
    if (await greet(address, say)) return undefined
    await clearAddress(address)
  }
}

function instanceAddress(folder: string): string {
  const name = `quorvel-${createHash('sha256').update(folder).digest('hex').slice(0, 16)}`
  if (process.platform === 'win32') return `\\\\.\\pipe\\${name}`
  const inFolder = join(folder, 'instance.sock')
  return Buffer.byteLength(inFolder) < 100 ? inFolder : join(tmpdir(), `${name}.sock`) // systems allow no longer ones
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

/** Whether a program answers there, or at least holds the address. */
function greet(address: string, say?: (text: string) => void): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address)
    socket.setTimeout(5000, () => socket.destroy())
    socket.setEncoding('utf8').on('data', (text: string) => say?.(text))
    socket.once('error', () => resolve(false))
    socket.once('close', () => resolve(true))
  })
}

/** Removes what a killed program left. Only one of several starting programs may do so at a time. */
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
    if (!(await greet(address))) await rm(address, { force: true })
  } finally {
    await rm(turn, { recursive: true, force: true })
  }
}
