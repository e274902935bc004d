/*
 * Talks to an extension gallery over HTTP: searches it, looks up one extension and finds the
 * addresses of its files. Searches and lookups share one query, whose loosely typed answer is
 * narrowed record by record into GalleryExtension. The gallery's address is determined anew for
 * each request, from the environment, the stored file or the deployment. Requests go through
 * fetchFromGallery, which checks an address before contacting it, and problems are thrown as
 * errors.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import { deployment } from '../../../shared/deployment'
import type { GalleryExtension, GalleryPlace } from '../../../shared/hostApi/extension'
import { isRecord, listOf, textOf } from '../../../shared/record'
import { requestProblem } from '../../base/text/networkProblem'

/**
 * Limits a request and the reading of its body, unless the caller passes a signal of its own.
 */
const answerMs = 20_000
const filterTypes = { target: 8, name: 7, text: 10 }
const target = { filterType: filterTypes.target, value: 'Microsoft.VisualStudio.Code' }
const sorting = { byRelevance: 0, byInstalls: 4 }
/** Selects the returned data of an extension, such as versions, files and statistics. */
const flags = 16863
const assets = {
  package: 'Microsoft.VisualStudio.Services.VSIXPackage',
  icon: 'Microsoft.VisualStudio.Services.Icons.Default',
  readme: 'Microsoft.VisualStudio.Services.Content.Details',
  changelog: 'Microsoft.VisualStudio.Services.Content.Changelog',
}
type Asset = keyof typeof assets

type Found = Record<string, unknown>

interface SearchAnswer {
  extensions: GalleryExtension[]
  totalCount: number
}

/** The gallery from which the editor's extensions are installed. */
export class Gallery {
  /** `file` stores the address that the user has entered. */
  constructor(private readonly file: string) {}

  /**
   * The environment wins over the address that the user has entered, which wins over the
   * deployment's default. A missing file counts as no choice.
   */
  async place(): Promise<GalleryPlace> {
    const fixed = process.env.QUORVEL_EXTENSION_GALLERY
    if (fixed) return { address: fixed, isFixed: true }
    const chosen = await readFile(this.file, 'utf8').catch(() => '')
    return { address: chosen.trim() || deployment.extensionGalleryUrl || null, isFixed: false }
  }

  async choose(address: string): Promise<void> {
    const text = address.trim()
    const url = URL.canParse(text) ? new URL(text) : undefined
    // Checked here so that the user learns of it on entry; fetchFromGallery would refuse such an
    // address only later.
    if (!url || !isSafe(url)) throw new Error('请输入以 https:// 开头的地址')
    await mkdir(dirname(this.file), { recursive: true })
    await writeFile(this.file, text)
  }

  async search(query: string, page: number, pageSize: number): Promise<SearchAnswer> {
    // Without a query the target is the sole criterion, and the extensions are sorted by installs
    // instead of relevance.
    const words = query ? [{ filterType: filterTypes.text, value: query }] : []
    const sortBy = query ? sorting.byRelevance : sorting.byInstalls
    const { found, totalCount } = await this.query([target, ...words], { page, pageSize, sortBy })
    return { extensions: found.map(readExtension), totalCount }
  }

  /** Returns the extension with this id. Case is ignored. */
  async find(id: string): Promise<GalleryExtension | undefined> {
    const found = await this.findRecord(id)
    return found && readExtension(found)
  }

  /** Returns the address of a file of the newest version. */
  async assetAddress(id: string, asset: Asset): Promise<string> {
    const found = await this.findRecord(id)
    if (!found) throw new Error(`扩展市场里没有 ${id}`)
    const address = filesOf(found, assets[asset])[0]
    if (address) return address
    // An install can't do without the package, so its address is built if the gallery lists none.
    // For a.foo without a version the path ends in publishers/a/vsextensions/foo/latest/vspackage.
    if (asset !== 'package') return ''
    const { publisher, name, version } = readExtension(found)
    const path = [publisher, 'vsextensions', name, version || 'latest', 'vspackage'].map(encodeURIComponent)
    return `${await this.address()}/_apis/public/gallery/publishers/${path.join('/')}`
  }

  private async findRecord(id: string): Promise<Found | undefined> {
    const criteria = [target, { filterType: filterTypes.name, value: id }]
    const { found } = await this.query(criteria, { page: 1, pageSize: 1, sortBy: sorting.byRelevance })
    // The id is compared again, as a gallery may match more loosely: TestGallery also finds
    // a.foobar for a.foo.
    return found.find((extension) => readExtension(extension).id.toLowerCase() === id.toLowerCase())
  }

  private async query(
    criteria: { filterType: number; value: string }[],
    { page, pageSize, sortBy }: { page: number; pageSize: number; sortBy: number },
  ): Promise<{ found: Found[]; totalCount: number }> {
    const filter = { criteria, pageNumber: page, pageSize, sortBy, sortOrder: 0 }
    const response = await fetchFromGallery(`${await this.address()}/_apis/public/gallery/extensionquery`, {
      method: 'POST',
      headers: { 'content-type': 'application/json', accept: 'application/json;api-version=7.2-preview.1' },
      body: JSON.stringify({ filters: [filter], flags }),
    })
    // A SyntaxError means that the body wasn't JSON. Other failures here, such as a connection
    // lost while reading, are described by requestProblem.
    const answer: unknown = await response.json().catch((error: unknown) => {
      // A network that requires a login responds with its own page.
      const problem =
        error instanceof SyntaxError ? '回应的不是扩展列表，请检查网络和地址' : requestProblem(error)
      throw new Error(`无法连接扩展市场：${problem}`, { cause: error })
    })
    // One filter was sent, so one result is expected.
    const result = isRecord(answer) ? listOf(answer.results).find(isRecord) : undefined
    const found = listOf(result?.extensions).filter(isRecord)
    const counts = listOf(result?.resultMetadata)
      .filter(isRecord)
      .flatMap(({ metadataItems }) => listOf(metadataItems))
    const total = counts.filter(isRecord).find(({ name }) => name === 'TotalCount')
    // The total spans all pages, while found holds one. Without a TotalCount the number found in
    // this answer has to do.
    return { found, totalCount: Number(total?.count ?? found.length) }
  }

  private async address(): Promise<string> {
    const { address } = await this.place()
    if (!address) throw new Error('还没有设置扩展市场的地址')
    // Callers append a path that starts with a slash, so an entered address that ends in one would
    // otherwise give two in a row.
    return address.replace(/\/+$/, '')
  }
}

const isSafe = ({ protocol, hostname }: URL): boolean =>
  protocol === 'https:' || (protocol === 'http:' && hostname === '127.0.0.1')

/**
 * Sends a request to the gallery. All addresses, including redirects, must be secure unless they are on this machine.
 */
export async function fetchFromGallery(address: string, init?: RequestInit): Promise<Response> {
  let url = new URL(address)
  // Allows five requests, so four redirects are followed and a fifth ends in the error below.
  for (let hops = 0; hops < 5; hops++) {
    // Checked inside the loop, so that a redirect from https to http on another machine is caught
    // before that machine is contacted.
    if (!isSafe(url)) throw new Error(`不安全的下载地址：${url.origin}`)
    // The order matters: init can replace the time limit but not the manual redirects, without
    // which fetch would follow them unchecked. Without a signal in init, the time starts anew for
    // each hop.
    const response = await fetch(url, {
      signal: AbortSignal.timeout(answerMs),
      ...init,
      redirect: 'manual',
    }).catch((error: unknown) => {
      throw new Error(`无法连接扩展市场：${requestProblem(error)}`, { cause: error })
    })
    const next = response.headers.get('location')
    // A 3xx answer without a location can't be followed. It isn't ok either, so it's reported as
    // an error.
    if (response.status < 300 || response.status >= 400 || !next) {
      if (!response.ok) throw new Error(`扩展市场回应了错误 ${response.status}`)
      return response
    }
    url = new URL(next, url)
  }
  throw new Error('Too many redirects')
}

function readExtension(found: Found): GalleryExtension {
  const publisher = isRecord(found.publisher) ? found.publisher : {}
  const name = textOf(found.extensionName)
  const publisherName = textOf(publisher.publisherName)
  const [icon, ...screenshots] = filesOf(found, assets.icon)
  const statistics = listOf(found.statistics).filter(isRecord)
  // A missing or unreadable number counts as 0.
  const figure = (wanted: string) =>
    Number(statistics.find(({ statisticName }) => statisticName === wanted)?.value) || 0
  return {
    id: `${publisherName}.${name}`,
    name,
    displayName: textOf(found.displayName) || name,
    description: textOf(found.shortDescription),
    publisher: publisherName,
    publisherName: textOf(publisher.displayName) || publisherName,
    version: textOf(newestOf(found)?.version),
    icon,
    screenshots,
    hasReadme: filesOf(found, assets.readme).length > 0,
    hasChangelog: filesOf(found, assets.changelog).length > 0,
    categories: listOf(found.categories).map(textOf),
    tags: listOf(found.tags).map(textOf),
    installCount: figure('install'),
    ratingCount: figure('ratingcount') || figure('ratingCount'),
    ratingAverage: figure('averagerating'),
    lastUpdated: textOf(found.lastUpdated),
    publishedDate: textOf(found.publishedDate),
  }
}

/**
 * Relies on the gallery listing the newest version first.
 */
const newestOf = (found: Found) => listOf(found.versions).find(isRecord)

const filesOf = (found: Found, assetType: string): string[] =>
  listOf(newestOf(found)?.files)
    .filter(isRecord)
    .filter((file) => file.assetType === assetType && typeof file.source === 'string')
    .map(({ source }) => String(source))
