import { randomBytes } from 'node:crypto'
import { basename, dirname, extname, join } from 'node:path'
import { isSubPath } from '../../base/files/paths'

const folderName = '/opened/'

/** Files that the user opened in a browser tab, each under an address that nobody can guess. */
export class OfferedFiles {
  private readonly places = new Map<string, string>()

  addressOf(path: string): string {
    const code = randomBytes(32).toString('hex')
    this.places.set(code, path)
    return `${folderName}${code}/${encodeURIComponent(basename(path))}`
  }

  /** A web page also gets what lies beside and below it, but nothing hidden. Undefined for what wasn't offered. */
  fileAt(address: string): string | undefined {
    if (!address.startsWith(folderName)) return undefined
    const [code = '', ...way] = address.slice(folderName.length).split('/')
    const offered = this.places.get(code)
    if (!offered) return undefined
    const folder = dirname(offered)
    const file = join(folder, ...way)
    if (file === offered) return file
    const isPart = /^\.html?$/i.test(extname(offered)) && !way.some((name) => name.startsWith('.'))
    return isPart && isSubPath(folder, file) ? file : undefined
  }
}

const texts = new Set(
  `txt md markdown log csv tsv xml yaml yml ts tsx jsx vue java go rs c h cpp hpp cs swift kt sql toml ini py sh`.split(
    ' ',
  ),
)

/** Of the types that a browser shows; it stores the others. */
export function shownTypeOf(path: string): string | undefined {
  const extension = extname(path).slice(1).toLowerCase()
  if (extension === 'pdf') return 'application/pdf'
  if (extension === 'htm') return 'text/html; charset=utf-8'
  return texts.has(extension) ? 'text/plain; charset=utf-8' : undefined
}
