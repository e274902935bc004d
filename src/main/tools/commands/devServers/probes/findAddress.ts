import { portAnswers, probeHttpStatus } from './fetchPage'
import { checkPortOwnership, listPortsOf } from './portOwners'
import { isPort } from './ownPorts'
import { readConfiguredPort } from './readConfiguredPort'
import { verifyPortBelongsToProject } from './verifyPortBelongsToProject'

export const DEV_PORTS = [5173, 5174, 5175, 3000, 3001, 3002, 8080, 8000, 4173, 5000, 4200, 1420, 5178]

interface Search {
  /** The project's folder. */
  folder: string
  output: string
  /** Ports that were used before the server was started, and those of this program. */
  foreignPorts: readonly number[]
  pid: number | undefined
}

/** Finds the address of a server that prints none, or a wrong one. */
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

/** Returns the address at which a process or one of its child processes accepts requests. */
export async function findOwnAddress(
  pid: number | undefined,
  foreignPorts: readonly number[],
): Promise<string | undefined> {
  const ports = pid === undefined ? [] : await listPortsOf(pid)
  for (const port of ports) {
    const address = `http://localhost:${port}`
    if (!foreignPorts.includes(port) && !statusesWithoutPage.has(await probeHttpStatus(address, 700)))
      return address
  }
  return undefined
}

/** The HTTP status of a port that serves no page: no response, a debugger, or a WebSocket for page updates. */
const statusesWithoutPage = new Set([0, 400, 426])

function portsNamedIn(output: string): number[] {
  const named = output.matchAll(/(?:localhost:|127\.0\.0\.1:|0\.0\.0\.0:|\b[Pp]ort[\s:=-]+)(\d{2,5})\b/g)
  return Array.from(named, ([, port]) => Number(port))
}
