import { join } from 'node:path'
import { readManifest, readTextOf, scriptsOf } from '../projectFiles'
import { portAnswers, probeHttpStatus } from './localPages'
import { checkPortOwnership, listPortsOf } from './portOwners'
import { isPort, verifyPortBelongsToProject } from './projectNames'

export const DEV_PORTS = [5173, 5174, 5175, 3000, 3001, 3002, 8080, 8000, 4173, 5000, 4200, 1420, 5178]

interface Search {
  /** The project's folder. */
  folder: string
  output: string
  /** Ports that answered before the server was started, and the program's own. */
  foreignPorts: readonly number[]
  pid: number | undefined
}

/** Finds the address of a server that doesn't tell it, or tells another one. */
export async function probeProjectPorts({
  folder,
  output,
  foreignPorts,
  pid,
}: Search): Promise<string | undefined> {
  const candidates = [
    readConfiguredPort(folder),
    ...portsNamedIn(output),
    ...DEV_PORTS,
    ...(pid === undefined ? [] : await listPortsOf(pid)),
  ]
  for (const port of new Set(candidates)) {
    if (port === undefined || !isPort(port) || foreignPorts.includes(port)) continue
    if (!(await portAnswers(port))) continue
    const isOurs =
      (await checkPortOwnership(port, pid)) === 'owned' ||
      (await verifyPortBelongsToProject(port, folder)) === 'yes'
    if (isOurs) return `http://localhost:${port}`
  }
  return undefined
}

/** Where a process that tells no address, or one that it started, answers. */
export async function findOwnAddress(
  pid: number | undefined,
  foreignPorts: readonly number[],
): Promise<string | undefined> {
  const ports = pid === undefined ? [] : await listPortsOf(pid)
  for (const port of ports) {
    const address = `http://localhost:${port}`
    if (!foreignPorts.includes(port) && !nothingToShow.has(await probeHttpStatus(address, 700)))
      return address
  }
  return undefined
}

/** No answer, or that of a debugger or of a socket for page updates. */
const nothingToShow = new Set([0, 400, 426])

function portsNamedIn(output: string): number[] {
  const named = output.matchAll(/(?:localhost:|127\.0\.0\.1:|0\.0\.0\.0:|\b[Pp]ort[\s:=-]+)(\d{2,5})\b/g)
  return Array.from(named, ([, port]) => Number(port))
}

/** The port that the project sets for its development server. */
export function readConfiguredPort(folder: string): number | undefined {
  const port = portOfVite(folder) ?? portOfScripts(folder) ?? portOfEnvironment(folder)
  return port === undefined ? undefined : Number(port)
}

function portOfVite(folder: string): string | undefined {
  for (const ending of ['ts', 'js', 'mjs', 'cjs']) {
    const text = readTextOf(join(folder, `vite.config.${ending}`))
    const server = /\bserver\s*:\s*\{[^}]*/.exec(text)?.[0] ?? text
    const port = /\bport\s*:\s*(\d{2,5})\b/.exec(server)?.[1]
    if (port) return port
  }
  return undefined
}

function portOfScripts(folder: string): string | undefined {
  const setting = /--port\s*[=:]?\s*(\d{2,5})\b/i
  return scriptsOf(readManifest(folder))
    .map(([, script]) => setting.exec(script)?.[1])
    .find(Boolean)
}

function portOfEnvironment(folder: string): string | undefined {
  return /^PORT\s*=\s*(\d{2,5})\b/m.exec(readTextOf(join(folder, '.env')))?.[1]
}
