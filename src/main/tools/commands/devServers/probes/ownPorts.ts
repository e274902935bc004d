/*
 * Gathers the ports that the program's own package scripts name, or one default if they name none.
 */
import { getAppRoot } from '../../../../base/program/appFolders'
import { readManifest, scriptsOf } from '../../projectFiles'

const defaultOwnPort = 4123

/** Returns the ports that this program itself uses during its development. */
export function getAppSelfDevPorts(root = getAppRoot()): number[] {
  const scripts = root ? scriptsOf(readManifest(root)) : []
  const ports = scripts.flatMap(([, script]) => {
    // Only one group captures, so `find(Boolean)` takes that one. Without a match the result is
    // NaN, which `isPort` rejects.
    const port = Number(/(?:--port|-p)\s+(\d+)|localhost:(\d+)/.exec(script)?.slice(1).find(Boolean))
    return isPort(port) ? [port] : []
  })
  return ports.length > 0 ? [...new Set(ports)] : [defaultOwnPort]
}

export function isPort(port: number): boolean {
  return Number.isInteger(port) && port >= 1 && port <= 65535
}
