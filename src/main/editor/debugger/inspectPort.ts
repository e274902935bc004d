import { createServer } from 'node:net'
import type { LaunchConfig } from '../../../shared/hostApi/debug'
import { usualPort } from './launchCommand'

/** With this port, the program chooses a free one and prints it. */
const ANY_PORT = 0

/** Returns a free port for the debugger. If its port were in use, the program would run without a debugger. */
export async function freeInspectPort({ inspectPort }: LaunchConfig): Promise<number> {
  if (await isFree(inspectPort || usualPort)) return inspectPort || usualPort
  if (inspectPort) throw portTaken(inspectPort)
  return ANY_PORT
}

export const portTaken = (port?: number): Error =>
  new Error(`调试端口 ${port} 已被占用，请结束占用它的程序，或在配置里换一个 inspectPort`)

function isFree(port: number): Promise<boolean> {
  const server = createServer()
  return new Promise((resolve) => {
    server.once('error', () => resolve(false))
    server.listen(port, '127.0.0.1', () => server.close(() => resolve(true)))
  })
}
