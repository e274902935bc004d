import { basename, dirname, relative, sep } from 'node:path'
import { isInFolder } from '../../../../shared/isInFolder'
import { foldersUpFrom } from '../../../base/files/paths'
import { readManifest, readTextOf, scriptsOf } from '../projectFiles'
import type { DevServers } from './DevServers'
import { fetchPage } from './probes/fetchPage'
import { getAppSelfDevPorts } from './probes/ownPorts'
import { listServersOnMachine } from './probes/portOwners'

interface RunningPage {
  folder: string
  address: string
}

/** Enough of a page to find its title. */
const MAX_LENGTH = 50_000
const TIMEOUT_MS = 1500

/** Finds the pages of running development servers, whether the agent or the user has started them. */
export class ServedPages {
  constructor(private readonly devServers: Pick<DevServers, 'addresses'>) {}

  /** Returns the address of a server that runs in a folder and serves a page. */
  async inFolder(folder: string): Promise<string | undefined> {
    const servers = (await this.servers()).filter((server) => isInFolder(server.folder, folder))
    for (const { address } of servers) if (await readPage(address)) return address
    return undefined
  }

  /** Returns the URL at which a server of the project shows a file. */
  async ofFile(path: string): Promise<string | undefined> {
    const title = titleOf(readTextOf(path))
    const isFirstPage = /^index\.html?$/i.test(basename(path))
    const servers = (await this.servers()).filter(({ folder }) => isInFolder(path, folder))
    for (const { folder, address } of servers) {
      // Servers show the files of a folder such as "public" at their root, so the shortest path is tried first.
      const names = relative(folder, path).split(sep)
      for (let at = names.length - 1; at >= 0; at--) {
        const way = names.slice(at).map(encodeURIComponent).join('/')
        const url = new URL(way.replace(/(^|\/)index\.html?$/i, '$1'), `${address}/`).href
        const page = await readPage(url)
        // Many servers return their first page for unknown paths.
        if (page !== undefined && titleOf(page) === title && (title || isFirstPage)) return url
      }
    }
    return undefined
  }

  /** Returns the command that starts the development server of the project that contains a file. */
  startCommandOf(path: string): string | undefined {
    for (const folder of foldersUpFrom(dirname(path))) {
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
      // Excludes system services, which run in the root folder.
      .filter(({ folder, port }) => dirname(folder) !== folder && !ownPorts.includes(port))
      .map(({ folder, port }) => ({ folder, address: `http://localhost:${port}` }))
    return [...this.devServers.addresses(), ...listed]
  }
}

async function readPage(address: string): Promise<string | undefined> {
  const page = await fetchPage(address, { timeoutMs: TIMEOUT_MS, maxLength: MAX_LENGTH })
  return page?.status === 200 && /<(?:!doctype html|html|head|body|title)\b/i.test(page.body)
    ? page.body
    : undefined
}

const titleOf = (html: string) => /<title[^>]*>([^<]*)/i.exec(html)?.[1]?.trim()
