/*
 * Decides whether a page served on a local port belongs to a project by searching it for the
 * project's names. The page is fetched first, and the folder is read only if there is a usable
 * page. Names come from the HTML title, the manifest, the readme heading and the folder, without
 * those too common to tell projects apart.
 */
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { readManifest, readTextOf } from '../../projectFiles'
import { fetchPage } from './fetchPage'

/** Common titles that don't identify a project. */
const GENERIC_PAGE_TITLES = new Set([
  ...['vite app', 'react app', 'vue app', 'web app', 'my app', 'app', 'index', 'document'],
  ...['新项目', '我的应用'],
])

interface ProjectFingerprints {
  /** Names that the project's own page always contains. */
  strong: string[]
  /**
   * A match counts as much as a strong one, but a missing weak name proves nothing.
   */
  weak: string[]
}

function extractProjectFingerprints(folder: string): ProjectFingerprints {
  const title = /<title[^>]*>([^<]*)<\/title>/i.exec(readTextOf(join(folder, 'index.html')))?.[1]
  const { name } = readManifest(folder)
  const readme = ['README.md', 'readme.md', 'README.txt']
    .map((file) => join(folder, file))
    .find((file) => existsSync(file))
  // Without the `m` flag, `^` matches only the start of the text, so a heading further down isn't
  // used.
  const heading = readme && /^#\s+(.+)/.exec(readTextOf(readme))?.[1]
  return { strong: withoutGenericNames(title, name), weak: withoutGenericNames(heading, basename(folder)) }
}

function withoutGenericNames(...names: unknown[]): string[] {
  return names
    .filter((name) => typeof name === 'string')
    .map((name) => name.trim())
    .filter((name) => name !== '' && !GENERIC_PAGE_TITLES.has(name.toLowerCase()))
}

/** Whether the page on a port contains the name of the project in a folder. */
export async function verifyPortBelongsToProject(
  port: number,
  folder: string,
): Promise<'yes' | 'no' | 'unknown'> {
  const page = await fetchPortHtml(port)
  if (page === undefined) return 'unknown'
  const { strong, weak } = extractProjectFingerprints(folder)
  const text = page.toLowerCase()
  if ([...strong, ...weak].some((name) => text.includes(name.toLowerCase()))) return 'yes'
  // "no" needs a strong name that the page lacks. With only weak names, or none, the answer stays
  // open.
  return strong.length > 0 ? 'no' : 'unknown'
}

async function fetchPortHtml(port: number): Promise<string | undefined> {
  const maxLength = 30_000
  const page = await fetchPage(`http://localhost:${port}/`, { timeoutMs: 800, maxLength })
  return page && page.body.length <= maxLength ? page.body : undefined
}
