import { fetchPage } from './fetchPage'

/** What development servers write into an answer that otherwise succeeds. */
const serverMarks = /\[vite\]|\[plugin:|\bTransform failed\b|\bModule build failed\b|\bFailed to compile\b/i
/** Errors that a page shows to its reader. */
const shownErrors =
  /\bInternal Server Error\b|\b(?:Syntax|Reference|Type)Error: |\bFailed to (?:resolve|load|parse)\b|\bCannot find (?:module|package)\b|\bUnexpected token\b/i

const mostModules = 20
const longestWalkMs = 10_000

/** Says why a page is broken, by its answer and by those of its first scripts, styles and what they import. */
export async function probeCompileErrors(address: string): Promise<string | undefined> {
  const page = await fetchPage(address, { timeoutMs: 3000, longest: 8000 })
  if (!page) return undefined
  if (page.status >= 500) return `HTTP ${page.status}（页面 5xx，通常是代码编译错误）`
  if (serverMarks.test(page.body) || shownErrors.test(shownText(page.body))) return excerpt(page.body)
  const paths = new Set(assetsOf(page.body))
  const end = Date.now() + longestWalkMs
  for (const path of paths) {
    if (Date.now() > end) break
    const asset = await fetchPage(new URL(path, address).href, { timeoutMs: 8000, longest: 8000 })
    if (!asset) continue
    if (asset.status >= 500) return `HTTP ${asset.status}（模块 ${path} 编译失败，通常是代码编译错误）`
    // The text of a correct module may speak of errors.
    if (serverMarks.test(asset.body)) return excerpt(asset.body)
    for (const imported of importsOf(asset.body)) if (paths.size < mostModules) paths.add(imported)
  }
  return undefined
}

function shownText(page: string): string {
  return page.replace(/<(script|style)\b[^]*?(?:<\/\1>|$)/gi, ' ').replace(/<[^>]*>/g, ' ')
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
