import { randomBytes } from 'node:crypto'
import { realpath } from 'node:fs/promises'
import { basename, dirname, extname, isAbsolute, join, relative, sep } from 'node:path'
import { isSubPath } from '../../base/files/paths'

const folderName = '/opened/'

const siteHost = /^(pictures\.)?([0-9a-f]{32}\.localhost):\d+$/

/** Uses in which a page of the same origin could read the file's content, by drawing it on a canvas. */
export const pictureUses = new Set(['image', 'audio', 'video'])

/**
 * Uses of a request, as named by the browser, in which a page can show a file but not read it. Frames and new pages
 * get their own origin.
 */
const displayUses = new Set([
  'document',
  'iframe',
  'frame',
  'image',
  'style',
  'script',
  'font',
  ...pictureUses,
])

interface Site {
  folder: string
  /** Set if the page isn't in the user's work folder. Then it can't read any other file. */
  page?: string
}

interface SiteFile {
  file: string
  /** Whether the page must not access the file's content, as if it came from another site. */
  isForeign: boolean
  /** The host from which the page must load the file instead. */
  otherHost?: string
}

/** Files that the user has opened in a browser tab or preview. Each gets an address that can't be guessed. */
export class OfferedFiles {
  private readonly paths = new Map<string, string>()
  /** The folders of opened web pages, by host name. */
  private readonly sites = new Map<string, Site>()

  addressOf(path: string): string {
    const code = randomBytes(32).toString('hex')
    this.paths.set(code, path)
    return `${folderName}${code}/${encodeURIComponent(basename(path))}`
  }

  /**
   * Returns the file at an address, or undefined if it wasn't offered. For a web page, files beside and below it are
   * included, except hidden ones. `use` is the purpose of the request, as named by the browser.
   */
  async fileAt(address: string, use = ''): Promise<string | undefined> {
    if (!address.startsWith(folderName)) return undefined
    const [code = '', ...way] = address.slice(folderName.length).split('/')
    const offered = this.paths.get(code)
    if (!offered) return undefined
    const file = join(dirname(offered), ...way)
    if (file === offered) return file
    return displayUses.has(use) &&
      /^\.html?$/i.test(extname(offered)) &&
      (await isVisibleIn(dirname(offered), file))
      ? file
      : undefined
  }

  /**
   * Returns a host name for the folder of a web page, so that the page can store data like on a real site.
   * `workFolder` is the user's workspace: a page in it can read the files beside it.
   */
  hostOf(page: string, workFolder?: string): string {
    const isWork = workFolder ? isSubPath(workFolder, page) : false
    const site: Site = { folder: dirname(page), ...(!isWork && { page }) }
    const known = [...this.sites].find(([, { folder, page }]) => folder === site.folder && page === site.page)
    if (known) return known[0]
    const host = `${randomBytes(16).toString('hex')}.localhost`
    this.sites.set(host, site)
    return host
  }

  /** Returns undefined for an unknown host, and null if the file doesn't exist, is hidden or must not be read. */
  async siteFileAt(host: string, address: string, use = ''): Promise<SiteFile | null | undefined> {
    const [, isForPictures, name = ''] = siteHost.exec(host) ?? []
    const site = this.sites.get(name)
    if (site === undefined) return undefined
    const { folder, page } = site
    const file = join(folder, address.replace(/\/$/, '/index.html'))
    const isForeign = page !== undefined && file !== page
    const isPicture = pictureUses.has(use)
    if (isForPictures ? !isPicture : isForeign && !displayUses.has(use)) return null
    if (!(await isVisibleIn(folder, file))) return null
    const isElsewhere = isForeign && isPicture && !isForPictures
    return { file, isForeign, ...(isElsewhere && { otherHost: `pictures.${host}` }) }
  }
}

/**
 * Whether a file is really in the folder and not hidden. A link in a downloaded folder could lead to the user's keys.
 */
async function isVisibleIn(folder: string, file: string): Promise<boolean> {
  try {
    const way = relative(await realpath(folder), await realpath(file))
    return !isAbsolute(way) && !way.split(sep).some((name) => name.startsWith('.'))
  } catch {
    return false // it doesn't exist
  }
}
