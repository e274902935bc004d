import { randomBytes } from 'node:crypto'
import { realpath } from 'node:fs/promises'
import { basename, dirname, extname, isAbsolute, join, relative, sep } from 'node:path'
import { isSubPath } from '../../base/files/paths'

const folderName = '/opened/'

const siteHost = /^([0-9a-f]{32}\.localhost):\d+$/

/**
 * What a page can show of other files but not read, as the browser names the use of a request. A frame and another page
 * come with an origin of their own.
 */
const showing = new Set(['document', 'iframe', 'frame', 'image', 'style', 'script', 'font', 'audio', 'video'])

interface Site {
  folder: string
  /** Set where the page is no part of the user's work: it may read no other file. */
  page?: string
}

interface SiteFile {
  file: string
  /** It belongs to the page as little as a file of another site. */
  isForeign: boolean
}

/** Files that the user opened in a browser tab or a preview, each under an address that nobody can guess. */
export class OfferedFiles {
  private readonly places = new Map<string, string>()
  /** Web pages by the host that stands for their folder. */
  private readonly sites = new Map<string, Site>()

  addressOf(path: string): string {
    const code = randomBytes(32).toString('hex')
    this.places.set(code, path)
    return `${folderName}${code}/${encodeURIComponent(basename(path))}`
  }

  /**
   * A web page also shows what lies beside and below it, but nothing hidden. Undefined for what wasn't offered. `use` is
   * what the browser wants the file for.
   */
  async fileAt(address: string, use = ''): Promise<string | undefined> {
    if (!address.startsWith(folderName)) return undefined
    const [code = '', ...way] = address.slice(folderName.length).split('/')
    const offered = this.places.get(code)
    if (!offered) return undefined
    const file = join(dirname(offered), ...way)
    if (file === offered) return file
    return showing.has(use) &&
      /^\.html?$/i.test(extname(offered)) &&
      (await isOpenPart(dirname(offered), file))
      ? file
      : undefined
  }

  /**
   * A host of its own for a web page's folder: the page may store something there, as it will elsewhere. `workFolder` is
   * where the user works: a page that lies there may read what lies beside it.
   */
  hostOf(page: string, workFolder?: string): string {
    const isWork = workFolder !== undefined && isSubPath(workFolder, page)
    const site: Site = { folder: dirname(page), ...(!isWork && { page }) }
    const known = [...this.sites].find(([, { folder, page }]) => folder === site.folder && page === site.page)
    if (known) return known[0]
    const host = `${randomBytes(16).toString('hex')}.localhost`
    this.sites.set(host, site)
    return host
  }

  /** Undefined for another host, null for what isn't there, is hidden or may not be read. */
  async siteFileAt(host: string, address: string, use = ''): Promise<SiteFile | null | undefined> {
    const site = this.sites.get(siteHost.exec(host)?.[1] ?? '')
    if (site === undefined) return undefined
    const { folder, page } = site
    const file = join(folder, address.replace(/\/$/, '/index.html'))
    const isForeign = page !== undefined && file !== page
    if (isForeign && !showing.has(use)) return null
    return (await isOpenPart(folder, file)) ? { file, isForeign } : null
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
