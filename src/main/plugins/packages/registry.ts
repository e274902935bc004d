/*
 * Talks to an npm registry to find plugins and to learn who published a package. searchPackages
 * settles the address through registryAddress itself, whereas publicationOf appends to the address
 * it is given, which therefore should have no trailing slash. Both treat the answer as unknown
 * data and replace missing or wrongly typed fields by defaults. A failed search throws an error
 * with a message for the user, while a failed lookup yields fallback values.
 */
import { tmpdir } from 'node:os'
import { deployment } from '../../../shared/deployment'
import type { NpmPackageInfo } from '../../../shared/hostApi/plugin'
import { isRecord, listOf, type JsonRecord } from '../../../shared/record'
import { requestProblem } from '../../base/text/networkProblem'
import { runNpm } from './runNpm'

const timeoutMs = 10_000
const maxResults = 30

/**
 * Returns the URL of the package registry without a trailing slash: the given one, or else the one configured for the
 * program or npm.
 */
export async function registryAddress(wished = ''): Promise<string> {
  // Because of ||, a blank text falls through to the next source just like a missing one. npm is
  // started only if neither of the first two gives an address.
  const address =
    wished.trim() ||
    deployment.pluginRegistryUrl ||
    (await runNpm(['config', 'get', 'registry'], tmpdir(), timeoutMs))
  if (!/^https?:\/\/[^/]/i.test(address) || !URL.canParse(address))
    throw new Error('Registry 地址必须以 http:// 或 https:// 开头')
  return address.replace(/\/+$/, '')
}

/** Searches the registry. Returns only plugins for this program, or all results if there are none. */
export async function searchPackages(query: string, registry?: string): Promise<NpmPackageInfo[]> {
  try {
    const address = await registryAddress(registry)
    const found = await requestJson(
      `${address}/-/v1/search?text=${encodeURIComponent(query)}&size=${maxResults}`,
    )
    const packages = listOf(found.objects).flatMap((each) =>
      isRecord(each) ? readPackage(each.package) : [],
    )
    const own = packages.filter(isForThisProgram)
    return own.length > 0 ? own : packages
  } catch (error) {
    if (error instanceof Error && error.name === 'TimeoutError')
      throw new Error('搜索超时，请检查网络连接', { cause: error })
    throw new Error(`搜索失败: ${requestProblem(error)}`, { cause: error })
  }
}

/**
 * Returns a package's name, version and publisher according to the registry. The package's own files could contain
 * anything.
 */
export async function publicationOf(packageName: string, registry: string) {
  const versionAt = packageName.indexOf('@', 1)
  const name = versionAt > 0 ? packageName.slice(0, versionAt) : packageName
  const wanted = versionAt > 0 ? packageName.slice(versionAt + 1) : 'latest'
  // The slash of a scoped name is encoded to keep the name in one path segment. If the request
  // fails, the wanted text remains as the version and the publisher is unknown.
  const found: JsonRecord = await requestJson(`${registry}/${name.replace('/', '%2f')}`).catch(() => ({}))
  const [tags, versions] = [found['dist-tags'], found.versions].map((part) => (isRecord(part) ? part : {}))
  // A tag such as latest is translated to the version it points to. Text that isn't a tag is taken
  // as the version itself.
  const version = String(tags?.[wanted] ?? wanted)
  const published = versions?.[version]
  const { _npmUser } = isRecord(published) ? published : {}
  return {
    name,
    version,
    publisher: nameIn(_npmUser, 'name') ?? '未知',
  }
}

async function requestJson(url: string): Promise<JsonRecord> {
  const answer = await fetch(url, { signal: AbortSignal.timeout(timeoutMs) })
  if (!answer.ok) throw new Error(`搜索请求失败 (HTTP ${answer.status})`)
  const body: unknown = await answer.json()
  return isRecord(body) ? body : {}
}

function readPackage(found: unknown): NpmPackageInfo[] {
  // The result is a list so that flatMap drops entries without a name.
  if (!isRecord(found) || typeof found.name !== 'string') return []
  const { name, version, description, publisher, author, keywords } = found
  return [
    {
      name,
      version: typeof version === 'string' ? version : '',
      description: typeof description === 'string' ? description : '',
      publisher: nameIn(publisher, 'username') ?? nameIn(author, 'name') ?? 'unknown',
      keywords: listOf(keywords).filter((word) => typeof word === 'string'),
    },
  ]
}

/**
 * An empty name counts as missing, so that ?? goes on to the next source.
 */
function nameIn(person: unknown, field: string): string | undefined {
  const name = isRecord(person) ? person[field] : undefined
  return typeof name === 'string' && name ? name : undefined
}

function isForThisProgram({ keywords, description }: NpmPackageInfo): boolean {
  const isMarked = keywords.some((word) => word === 'quorvel-plugin' || word === 'quorvel')
  return isMarked || description.toLowerCase().includes('quorvel')
}
