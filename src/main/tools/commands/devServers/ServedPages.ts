import { basename, dirname, relative, sep } from 'node:path'
import { isInFolder } from '../../../../shared/isInFolder'
import { readManifest, readTextOf, scriptsOf } from '../projectFiles'
import type { DevServers } from './DevServers'
import { fetchPage } from './probes/fetchPage'
import { getAppSelfDevPorts } from './probes/ownPorts'
import { listServersOnMachine } from './probes/portOwners'

interface RunningPage {
  folder: string
  address: string
}

/** Reads enough of a page for its title. */
const LONGEST = 50_000
const ANSWER_MS = 1500

/** Finds the pages that development servers show, whether the agent or the user has started them. */
export class ServedPages {
  constructor(private readonly devServers: Pick<DevServers, 'addresses'>) {}

  /** The address of a server that runs in a folder and shows a page. */
  async inFolder(folder: string): Promise<string | undefined> {
    const servers = (await this.servers()).filter((server) => isInFolder(server.folder, folder))
    for (const { address } of servers) if (await readPage(address)) return address
    return undefined
  }

  /** The address at which a server of its project shows a file. */
  async ofFile(path: string): Promise<string | undefined> {
    const title = titleOf(readTextOf(path))
    const isFirstPage = /^index\.html?$/i.test(basename(path))
    const servers = (await this.servers()).filter(({ folder }) => isInFolder(path, folder))
    for (const { folder, address } of servers) {
      // Servers show the files of a folder such as "public" at their top: the shortest way is tried first.
      const names = relative(folder, path).split(sep)
      for (let at = names.length - 1; at >= 0; at--) {
        const way = names.slice(at).map(encodeURIComponent).join('/')
        const url = new URL(way.replace(/(^|\/)index\.html?$/i, '$1'), `${address}/`).href
        const page = await readPage(url)
        // Many servers answer an unknown address with their first page.
        if (page !== undefined && titleOf(page) === title && (title || isFirstPage)) return url
      }
    }
    return undefined
  }

  /** The command that starts the development server of the project to which a file belongs. */
  startCommandOf(path: string): string | undefined {
    for (let folder = dirname(path); dirname(folder) !== folder; folder = dirname(folder)) {
      const names = scriptsOf(readManifest(folder)).map(([name]) => name)
      const script = ['dev', 'start', 'serve'].find((name) => names.includes(name))
      if (script) return script === 'start' ? 'npm start' : `npm run ${script}`
      if (names.length > 0) return undefined
    }
    return undefined
  }

  private async servers(): Promise<RunningPage[]> {
    const ownPorts = getAppSelfDevPorts()
    const listed = (await listServersOnMachine())
      // Services of the system run at the top of the disk.
      .filter(({ folder, port }) => dirname(folder) !== folder && !ownPorts.includes(port))
      .map(({ folder, port }) => ({ folder, address: `http://localhost:${port}` }))
    return [...this.devServers.addresses(), ...listed]
  }
}

async function readPage(address: string): Promise<string | undefined> {
  const page = await fetchPage(address, { timeoutMs: ANSWER_MS, longest: LONGEST })
  return page?.status === 200 && /<(?:!doctype html|html|head|body|title)\b/i.test(page.body)
    ? page.body
    : undefined
}

const titleOf = (html: string) => /<title[^>]*>([^<]*)/i.exec(html)?.[1]?.trim()
