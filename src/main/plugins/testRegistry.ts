import { createHash } from 'node:crypto'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { gzipSync } from 'node:zlib'

/** An entry of an archive: a text file or a link. */
export type Entry = { path: string; text: string } | { path: string; linkTo: string; isHard?: boolean }

/** A package in the test registry. It can contain entries that npm would never pack. */
export interface TestPackage {
  name: string
  version?: string
  description?: string
  keywords?: string[]
  entries: Entry[]
}

/** Converts an object with paths and contents to the entries of a package. */
export const filesOf = (files: Record<string, string | object>): Entry[] =>
  Object.entries(files).map(([path, content]) => ({
    path: `package/${path}`,
    text: typeof content === 'string' ? content : JSON.stringify(content),
  }))

/** Starts a local npm registry with the given packages. */
export async function startRegistry(packages: TestPackage[]) {
  const asked: string[] = []
  const server = createServer((request, response) => {
    const url = new URL(request.url ?? '', address())
    asked.push(url.pathname)
    const answer = answerTo(packages, url, address())
    response.writeHead(answer === undefined ? 404 : 200)
    response.end(answer instanceof Uint8Array ? answer : JSON.stringify(answer ?? { error: 'Not found' }))
  })
  const address = () => `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
  const stop = () => {
    server.closeAllConnections()
    server.close()
  }
  return { address: address(), asked, stop }
}

function answerTo(packages: TestPackage[], { pathname, searchParams }: URL, address: string): unknown {
  if (pathname === '/-/v1/search') {
    const text = searchParams.get('text') ?? ''
    const found = packages.filter(({ name, description = '' }) => `${name} ${description}`.includes(text))
    return { objects: found.map((each) => ({ package: published(each, address) })) }
  }
  const [, name = '', wanted] =
    decodeURIComponent(pathname).match(/^\/((?:@[^/]+\/)?[^/]+)(?:\/(.+))?$/) ?? []
  const found = packages.find((each) => each.name === name)
  if (!found) return undefined
  if (wanted?.endsWith('.tgz')) return archiveOf(found.entries)
  const version = published(found, address)
  if (wanted) return version
  return { name, 'dist-tags': { latest: version.version }, versions: { [version.version]: version } }
}

function published(
  { name, version = '1.0.0', description, keywords, entries }: TestPackage,
  address: string,
) {
  const integrity = `sha512-${createHash('sha512').update(archiveOf(entries)).digest('base64')}`
  return {
    ...{ name, version, description, keywords, publisher: { username: 'lin' }, _npmUser: { name: 'lin' } },
    dist: { tarball: `${address}/${name}/package-${version}.tgz`, integrity },
  }
}

function archiveOf(entries: Entry[]): Uint8Array {
  const blocks = entries.flatMap((entry) => {
    const content = Buffer.from('text' in entry ? entry.text : '')
    return [headerOf(entry, content.length), content, Buffer.alloc(-content.length & 511)]
  })
  return gzipSync(Buffer.concat([...blocks, Buffer.alloc(1024)]))
}

function headerOf(entry: Entry, size: number): Buffer {
  const header = Buffer.alloc(512)
  const write = (text: string, at: number) => header.write(text, at)
  write(entry.path, 0)
  write('0000644\0', 100)
  write(`${size.toString(8).padStart(11, '0')}\0`, 124)
  write(`${'0'.repeat(11)}\0`, 136)
  write('text' in entry ? '0' : entry.isHard ? '1' : '2', 156)
  if ('linkTo' in entry) write(entry.linkTo, 157)
  write('ustar\x0000', 257)
  write(' '.repeat(8), 148)
  const sum = header.reduce((sum, byte) => sum + byte, 0)
  write(`${sum.toString(8).padStart(6, '0')}\0 `, 148)
  return header
}
