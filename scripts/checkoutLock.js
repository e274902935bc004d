// One lock for each copy of the source: a process holds it while it installs or builds there, or runs the program from
// there. It is a socket, because the system closes that with the process, however it ends.
import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = fileURLToPath(new URL('..', import.meta.url))
const name = `quorvel-source-${createHash('sha256').update(root).digest('hex').slice(0, 16)}`
const isFile = process.platform !== 'linux' && process.platform !== 'win32'
const address = isFile
  ? join(tmpdir(), `${name}.sock`)
  : process.platform === 'win32'
    ? `\\\\.\\pipe\\${name}`
    : `\0${name}`

/**
 * Takes the lock for installing and building.
 * @returns its release, or `undefined` after another process has finished the same work
 */
export async function lockForChanges() {
  const release = await listen('changing')
  if (release) return release
  const { use, ended } = await visitHolder()
  if (use === 'running') {
    console.error('Quorvel 正在从这个文件夹运行，不能在运行时更新。请先关闭它，再试一次。')
    process.exit(1)
  }
  if (use) console.log('另一个进程正在准备 Quorvel，等它完成…')
  await ended
}

/** Keeps others from changing the program while this process runs it. */
export async function holdWhileRunning() {
  while (!(await listen('running'))) {
    const { socket, ended } = await visitHolder()
    socket.unref() // a second start ends while the first goes on
    await ended
  }
}

/** Returns what releases the lock, or `undefined` when another process has it. */
function listen(use) {
  return new Promise((resolve) => {
    const visitors = new Set()
    const server = createServer((visitor) => {
      visitors.add(visitor.unref())
      visitor.on('error', () => {}).on('close', () => visitors.delete(visitor))
      visitor.write(use)
    })
    const release = () => {
      server.close()
      for (const visitor of visitors) visitor.destroy()
    }
    // Where a system has no such sockets, the work is done without a lock.
    server.once('error', ({ code }) => resolve(code === 'EADDRINUSE' ? undefined : () => {}))
    server.listen(address, () => resolve(release))
    server.unref()
  })
}

/** Asks the holder what it does. `ended` settles when it releases the lock. */
function visitHolder() {
  return new Promise((resolve) => {
    const socket = connect(address)
    const ended = new Promise((end) => socket.once('close', end))
    socket.once('data', (use) => resolve({ use: String(use), socket, ended }))
    socket.once('error', () => {
      if (isFile) rmSync(address, { force: true }) // left by a process that was killed
    })
    socket.once('close', () => resolve({ socket, ended }))
  })
}
