/*
 * Runs an HTTP server on this machine that plays a gallery for tests. Extensions put into offered
 * can be searched at once, and the answers name addresses on the same server for packages and
 * readmes. Packages are zipped when they are downloaded, from the texts given for their files. The
 * address exists once start has resolved.
 */
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import JSZip from 'jszip'

interface OfferedExtension {
  publisher: string
  name: string
  version?: string
  displayName?: string
  readme?: string
  /** The files in the package, by path. */
  files?: Record<string, string>
  /** Redirects the download to this address. */
  packageAt?: string
}

/** A gallery of editor extensions for tests. */
export class TestGallery {
  readonly offered: OfferedExtension[] = []
  /** The queries that were received. */
  readonly queries: { filters: { criteria: { filterType: number; value: string }[]; sortBy: number }[] }[] =
    []
  private readonly server = createServer(async (request, response) => {
    // For /package/a.foo this gives package and a.foo. For /_apis the third part goes unused, and
    // unknown paths end in an empty package.
    const [, kind, id] = /^\/(_apis|package|readme)\/?([^/]*)/.exec(request.url ?? '') ?? []
    const extension = this.offered.find(({ publisher, name }) => `${publisher}.${name}` === id)
    if (kind === '_apis') response.end(JSON.stringify(this.search(JSON.parse(await bodyOf(request)))))
    else if (kind === 'readme') response.end(extension?.readme)
    else if (extension?.packageAt) response.writeHead(302, { location: extension.packageAt }).end()
    else response.end(await packed(extension?.files ?? {}))
  })

  get address(): string {
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`
  }

  static async start(): Promise<TestGallery> {
    const gallery = new TestGallery()
    await new Promise<void>((listening) => gallery.server.listen(0, '127.0.0.1', listening))
    return gallery
  }

  stop(): Promise<unknown> {
    // Connections that fetch keeps alive could otherwise hold up close.
    this.server.closeAllConnections()
    // Closing a stopped server passes an error to the callback, where it becomes the resolved
    // value, so a second stop doesn't fail.
    return new Promise((closed) => this.server.close(closed))
  }

  private search(query: TestGallery['queries'][number]) {
    this.queries.push(query)
    const [filter] = query.filters
    const words = filter!.criteria.filter(({ filterType }) => filterType !== 8).map(({ value }) => value)
    // TEA finds lin.tea, and without words everything matches. Page and page size are ignored.
    const found = this.offered.filter(({ publisher, name }) =>
      words.every((word) => `${publisher}.${name}`.toLowerCase().includes(word.toLowerCase())),
    )
    const metadataItems = [{ name: 'TotalCount', count: found.length }]
    const resultMetadata = [{ metadataType: 'ResultCount', metadataItems }]
    return { results: [{ extensions: found.map((extension) => this.describe(extension)), resultMetadata }] }
  }

  private describe({ publisher, name, version = '1.0.0', displayName, readme }: OfferedExtension) {
    // The kind must be one that the server's pattern knows, or the download would be an empty
    // package.
    const asset = (type: string, kind: string) => ({
      assetType: `Microsoft.VisualStudio.Services.${type}`,
      source: `${this.address}/${kind}/${publisher}.${name}`,
    })
    // JSON drops an undefined displayName, so the client falls back to the name.
    return {
      extensionId: '11111111-2222-3333-4444-555555555555',
      extensionName: name,
      displayName,
      shortDescription: `说明 ${name}`,
      publisher: { publisherName: publisher, displayName: publisher.toUpperCase() },
      versions: [
        {
          version,
          files: [
            asset('VSIXPackage', 'package'),
            ...(readme === undefined ? [] : [asset('Content.Details', 'readme')]),
          ],
        },
      ],
      statistics: [{ statisticName: 'install', value: 1500 }],
    }
  }
}

/** Returns the files of a package. `more` is added to its `package.json`. */
export const extensionFiles = (
  publisher: string,
  name: string,
  more: object = {},
): Record<string, string> => ({
  'extension/package.json': JSON.stringify({ publisher, name, version: '1.0.0', ...more }),
})

async function packed(files: Record<string, string>): Promise<Buffer> {
  // No folder entries are added, so unpackExtension has to create the folders itself.
  const zip = new JSZip()
  // Files named ".link" become symbolic links.
  for (const [path, text] of Object.entries(files))
    zip.file(path, text, {
      unixPermissions: path.endsWith('.link') ? 0o120777 : 0o100644,
      createFolders: false,
    })
  // The permissions are stored for the UNIX platform, and unpackExtension recognizes links by
  // them.
  return zip.generateAsync({ type: 'nodebuffer', platform: 'UNIX' })
}

async function bodyOf(request: IncomingMessage): Promise<string> {
  let text = ''
  for await (const piece of request) text += piece
  return text
}
