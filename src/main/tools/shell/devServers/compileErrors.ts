import { fetchPage } from './localPages'

/** What development servers write into an answer that otherwise succeeds. */
const serverMarks = /\[vite\]|\[plugin:|\bTransform failed\b|\bModule build failed\b|\bFailed to compile\b/i
/** Errors that a page shows to its reader. */
const shownErrors =
  /\bInternal Server Error\b|\b(?:Syntax|Reference|Type)Error: |\bFailed to (?:resolve|load|parse)\b|\bCannot find (?:module|package)\b|\bUnexpected token\b/i

/** Says why a page is broken, by its answer and by those of its first scripts and styles. */
export async function probeCompileErrors(address: string): Promise<string | undefined> {
  const page = await fetchPage(address, { timeoutMs: 3000, longest: 8000 })
  if (!page) return undefined
  if (page.status >= 500) return `HTTP ${page.status}（页面 5xx，通常是代码编译错误）`
  if (serverMarks.test(page.body) || shownErrors.test(shownText(page.body))) return excerpt(page.body)
  for (const path of assetsOf(page.body)) {
    const asset = await fetchPage(new URL(path, address).href, { timeoutMs: 8000, longest: 8000 })
    if (!asset) continue
    if (asset.status >= 500) return `HTTP ${asset.status}（模块 ${path} 编译失败，通常是代码编译错误）`
    // The text of a correct module may speak of errors.
    if (serverMarks.test(asset.body)) return excerpt(asset.body)
  }
  return undefined
}

function shownText(page: string): string {
  return page.replace(/<(script|style)\b[^]*?(?:<\/\1>|$)/gi, ' ').replace(/<[^>]*>/g, ' ')
}

function assetsOf(page: string): string[] {
  const scripts = page.matchAll(/<script\b[^>]*\btype=["']?module["']?[^>]*\bsrc=["']([^"']+)["']/gi)
  const styles = page.matchAll(/<link\b[^>]*\brel=["']?stylesheet["']?[^>]*\bhref=["']([^"']+)["']/gi)
  return [...scripts, ...styles]
    .map(([, path = '']) => path.replace(/\?.*/, ''))
    .filter((path) => path.startsWith('/') && !/^\/(?:\/|@vite|@fs|@id)/.test(path))
    .slice(0, 3)
}

function excerpt(text: string): string {
  return text.slice(0, 300).replace(/\s+/g, ' ').trim()
}
