import { randomInt } from 'node:crypto'
import type { Server } from 'node:http'
import { readJson, writeJson } from '../files/jsonFile'

/**
 * A range below the ports that systems assign automatically, and above the usual ports of development servers, whose
 * processes the agent may end.
 */
const [lowest, highest] = [20_000, 32_000]
const mostTries = 50

/** Listens on the port of the last run or, if it is taken, on a new one. Pages keep their address that way. */
export async function listenOnRememberedPort(server: Server, file: string): Promise<number> {
  const remembered = (await readJson(file, isRemembered))?.port
  for (let attempt = 0; attempt < mostTries; attempt++) {
    const port = attempt === 0 && remembered ? remembered : randomInt(lowest, highest)
    if (!(await listen(server, port))) continue
    if (port !== remembered) await writeJson(file, { port }).catch(() => {}) // the error is logged
    return port
  }
  throw new Error(`本机服务无法启动：${lowest} 到 ${highest} 之间没有找到空闲端口`)
}

function listen(server: Server, port: number): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const failed = (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' || error.code === 'EACCES' ? resolve(false) : reject(error)
    server.once('error', failed)
    server.listen(port, '127.0.0.1', () => {
      server.off('error', failed)
      resolve(true)
    })
  })
}

function isRemembered(value: unknown): value is { port: number } {
  const port = (value as { port?: unknown } | null)?.port
  return typeof port === 'number' && port >= lowest && port < highest
}
