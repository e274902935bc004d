import { randomBytes } from 'node:crypto'
import { realpath } from 'node:fs/promises'
import { basename, dirname, extname, isAbsolute, join, relative, sep } from 'node:path'

const folderName = '/opened/'

const siteHost = /^([0-9a-f]{32}\.localhost):\d+$/

/** Files that the user opened in a browser tab or a preview, each under an address that nobody can guess. */
export class OfferedFiles {
  private readonly places = new Map<string, string>()
  /** Web pages by the host that stands for their folder. */
  private readonly sites = new Map<string, string>()

  addressOf(path: string): string {
    const code = randomBytes(32).toString('hex')
    this.places.set(code, path)
    return `${folderName}${code}/${encodeURIComponent(basename(path))}`
  }

  /** A web page also gets what lies beside and below it, but nothing hidden. Undefined for what wasn't offered. */
  async fileAt(address: string): Promise<string | undefined> {
    if (!address.startsWith(folderName)) return undefined
    const [code = '', ...way] = address.slice(folderName.length).split('/')
    const offered = this.places.get(code)
    if (!offered) return undefined
    const file = join(dirname(offered), ...way)
    if (file === offered) return file
    return /^\.html?$/i.test(extname(offered)) && (await isOpenPart(dirname(offered), file))
      ? file
      : undefined
  }

  /** A host of its own for a web page's folder: the page may store something there, as it will elsewhere. */
  hostOf(folder: string): string {
    const known = [...this.sites].find(([, place]) => place === folder)
    if (known) return known[0]
    const host = `${randomBytes(16).toString('hex')}.localhost`
    this.sites.set(host, folder)
    return host
  }

  /** Undefined for another host, null for what isn't there or is hidden. */
  async siteFileAt(host: string, address: string): Promise<string | null | undefined> {
    const folder = this.sites.get(siteHost.exec(host)?.[1] ?? '')
    if (folder === undefined) return undefined
    const file = join(folder, address.replace(/\/$/, '/index.html'))
    return (await isOpenPart(folder, file)) ? file : null
  }
}

/** A link in a stranger's folder may lead to the user's keys. */
async function isOpenPart(folder: string, file: string): Promise<boolean> {
  try {
    const way = relative(await realpath(folder), await realpath(file))
    return !isAbsolute(way) && !way.split(sep).some((name) => name.startsWith('.'))
  } catch {
    return false // it isn't there
  }
}
