/*
 * Answers two separate questions about local ports: which ones the program uses for its own
 * development, and whether the page on a port belongs to a given project. The first is read from
 * the scripts in the program's manifest, with a fixed port as fallback. The second compares names
 * found in the project folder with the text of the fetched page, ignoring case.
 */
import { existsSync } from 'node:fs'
import { basename, join } from 'node:path'
import { getAppRoot } from '../../../base/program/appFolders'
import { readManifest, readTextOf, scriptsOf } from '../projectFiles'
import { fetchPage } from './localPages'

const usualOwnPort = 4123

/** The ports on which the program itself is served while it is being developed. */
export function getAppSelfDevPorts(root = getAppRoot()): number[] {
  const scripts = root ? scriptsOf(readManifest(root)) : []
  const ports = scripts.flatMap(([, script]) => {
    // For "vite --port 4200" the groups are "4200" and undefined, so `find` picks the one that
    // matched. A script without a port gives NaN, which `isPort` rejects. Only the first match in
    // a script counts.
    const port = Number(/(?:--port|-p)\s+(\d+)|localhost:(\d+)/.exec(script)?.slice(1).find(Boolean))
    return isPort(port) ? [port] : []
  })
  // Several scripts often name the same port, so duplicates are removed. The fallback also applies
  // if there is no root folder.
  return ports.length > 0 ? [...new Set(ports)] : [usualOwnPort]
}

export function isPort(port: number): boolean {
  return Number.isInteger(port) && port >= 1 && port <= 65535
}

/** Names that any project may have. */
const GENERIC_PAGE_TITLES = new Set([
  ...['vite app', 'react app', 'vue app', 'web app', 'my app', 'app', 'index', 'document'],
  ...['新项目', '我的应用'],
])

interface ProjectFingerprints {
  /** Names that the project's own page is sure to hold. */
  strong: string[]
  /**
   * These can confirm a page but never rule it out, because a page needn't show its readme heading
   * or folder name.
   */
  weak: string[]
}

function extractProjectFingerprints(folder: string): ProjectFingerprints {
  const title = /<title[^>]*>([^<]*)<\/title>/i.exec(readTextOf(join(folder, 'index.html')))?.[1]
  const { name } = readManifest(folder)
  const readme = ['README.md', 'readme.md', 'README.txt']
    .map((file) => join(folder, file))
    .find((file) => existsSync(file))
  const heading = readme && /^#\s+(.+)/.exec(readTextOf(readme))?.[1]
  return { strong: telling(title, name), weak: telling(heading, basename(folder)) }
}

function telling(...names: unknown[]): string[] {
  return names
    .filter((name) => typeof name === 'string')
    .map((name) => name.trim())
    .filter((name) => name !== '' && !GENERIC_PAGE_TITLES.has(name.toLowerCase()))
}

/** Whether the page on a port speaks of the project in a folder. */
export async function verifyPortBelongsToProject(
  port: number,
  folder: string,
): Promise<'yes' | 'no' | 'unknown'> {
  const page = await fetchPortHtml(port)
  if (page === undefined) return 'unknown'
  const { strong, weak } = extractProjectFingerprints(folder)
  const text = page.toLowerCase()
  if ([...strong, ...weak].some((name) => text.includes(name.toLowerCase()))) return 'yes'
  // Reached when no name was found. Only a missing strong name justifies "no".
  return strong.length > 0 ? 'no' : 'unknown'
}

async function fetchPortHtml(port: number): Promise<string | undefined> {
  const longest = 30_000
  const page = await fetchPage(`http://localhost:${port}/`, { timeoutMs: 800, longest })
  // A body of more than 30,000 characters is treated like no page, so the result is "unknown" and
  // not a "no" based on it.
  return page && page.body.length <= longest ? page.body : undefined
}
