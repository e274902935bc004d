// One lock for each checkout. A process holds it while it installs packages, builds, or runs the program there. The
// lock is a socket, because the system closes it with the process, even after a crash.
import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { connect, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { root } from './build.js'

const name = `quorvel-source-${createHash('sha256').update(root).digest('hex').slice(0, 16)}`
const isFile = process.platform !== 'linux' && process.platform !== 'win32'
const address = isFile
  ? join(tmpdir(), `${name}.sock`)
  : process.platform === 'win32'
    ? `\\\\.\\pipe\\${name}`
    : `\0${name}`

/**
 * Takes the lock for installing and building.
 * @returns a function that releases the lock, or `undefined` after another process has finished the same work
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

/** Prevents other processes from changing the program while this process runs it. */
export async function holdWhileRunning() {
  while (!(await listen('running'))) {
    const { socket, ended } = await visitHolder()
    socket.unref() // lets this process exit while the other one is still running
    await ended
  }
}

/** Returns a function that releases the lock, or `undefined` if another process holds it. */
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
    // On systems without such sockets, continue without a lock.
    server.once('error', ({ code }) => resolve(code === 'EADDRINUSE' ? undefined : () => {}))
    server.listen(address, () => resolve(release))
    server.unref()
  })
}

/** Asks the lock's holder what it is doing. `ended` resolves when the lock is released. */
function visitHolder() {
  return new Promise((resolve) => {
    const socket = connect(address)
    const ended = new Promise((end) => socket.once('close', end))
    socket.once('data', (use) => resolve({ use: String(use), socket, ended }))
    socket.once('error', () => {
      if (isFile) rmSync(address, { force: true }) // left over from a killed process
    })
    socket.once('close', () => resolve({ socket, ended }))
  })
}
