import { fetchPage } from './fetchPage'

const maxModules = 20
const timeLimitMs = 10_000

/**
 * Checks whether the server can deliver the scripts, styles and modules that a page loads first, because development
 * servers build them on request. Returns the first error. The content of the page isn't checked.
 */
export async function findBrokenModule(address: string): Promise<string | undefined> {
  const page = await fetchPage(address, { timeoutMs: 3000, maxLength: 8000 })
  const paths = new Set(assetsOf(page?.body ?? ''))
  const end = Date.now() + timeLimitMs
  for (const path of paths) {
    if (Date.now() > end) break
    const { href } = new URL(path, address)
    const asset = await fetchPage(href, { timeoutMs: 8000, maxLength: 8000 })
    if (!asset) continue
    if (asset.status >= 500) return `GET ${href} 回答 HTTP ${asset.status}：${excerpt(asset.body)}`
    for (const imported of importsOf(asset.body)) if (paths.size < maxModules) paths.add(imported)
  }
  return undefined
}

function assetsOf(page: string): string[] {
  const tags = page.match(/<(?:script|link)\b[^>]*>/gi) ?? []
  const loaded = tags.filter((tag) => /\b(?:type=["']?module|rel=["']?stylesheet)\b/i.test(tag))
  return ownPaths(loaded.flatMap((tag) => /\b(?:src|href)=["']([^"']+)["']/i.exec(tag)?.[1] ?? [])).slice(
    0,
    3,
  )
}

/** Returns the paths of the modules that a module imports. */
function importsOf(module: string): string[] {
  return ownPaths(
    Array.from(module.matchAll(/\b(?:from|import)\s*\(?["']([^"']+)["']/g), ([, path]) => path!),
  )
}

/** Returns only the paths of the project's own files, not those of the server or of packages. */
function ownPaths(paths: string[]): string[] {
  return paths
    .map((path) => path.replace(/\?.*/, ''))
    .filter((path) => path.startsWith('/') && !/^\/(?:\/|@vite|@fs|@id|node_modules\/)/.test(path))
}

function excerpt(text: string): string {
  return text.slice(0, 300).replace(/\s+/g, ' ').trim()
}
