import { fetchPage } from './fetchPage'

const mostModules = 20
const longestWalkMs = 10_000

/**
 * Looks for what a page needs and doesn't get: its first scripts, styles and what they import. Development servers build
 * each of them when it is asked for. What the page and its modules say is their own matter.
 */
export async function findBrokenModule(address: string): Promise<string | undefined> {
  const page = await fetchPage(address, { timeoutMs: 3000, longest: 8000 })
  const paths = new Set(assetsOf(page?.body ?? ''))
  const end = Date.now() + longestWalkMs
  for (const path of paths) {
    if (Date.now() > end) break
    const { href } = new URL(path, address)
    const asset = await fetchPage(href, { timeoutMs: 8000, longest: 8000 })
    if (!asset) continue
    if (asset.status >= 500) return `GET ${href} 回答 HTTP ${asset.status}：${excerpt(asset.body)}`
    for (const imported of importsOf(asset.body)) if (paths.size < mostModules) paths.add(imported)
  }
  return undefined
}

function assetsOf(page: string): string[] {
  const scripts = page.matchAll(/<script\b[^>]*\btype=["']?module["']?[^>]*\bsrc=["']([^"']+)["']/gi)
  const styles = page.matchAll(/<link\b[^>]*\brel=["']?stylesheet["']?[^>]*\bhref=["']([^"']+)["']/gi)
  return ownPaths([...scripts, ...styles]).slice(0, 3)
}

/** A bundler's server builds each module when it is asked for. */
function importsOf(module: string): string[] {
  return ownPaths([...module.matchAll(/\b(?:from|import)\s*\(?["']([^"']+)["']/g)])
}

/** The project's own files, not those of its server or of packages. */
function ownPaths(matches: RegExpExecArray[]): string[] {
  return matches
    .map(([, path = '']) => path.replace(/\?.*/, ''))
    .filter((path) => path.startsWith('/') && !/^\/(?:\/|@vite|@fs|@id|node_modules\/)/.test(path))
}

function excerpt(text: string): string {
  return text.slice(0, 300).replace(/\s+/g, ' ').trim()
}
