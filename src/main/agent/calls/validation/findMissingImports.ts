import { existsSync } from 'node:fs'
import { dirname, extname, resolve } from 'node:path'

interface Language {
  /** Matches imports. One of its groups is the imported file. */
  imports: RegExp
  /** Extensions that may be missing in an import. */
  endings: string[]
}

const scripts: Language = {
  imports:
    /^\s*(?:import|export)\s(?:[^'"`;]*?\sfrom\s*)?["'](\.{1,2}\/[^"']+)["']|\b(?:require|import)\(\s*["'](\.{1,2}\/[^"']+)["']\s*\)/gm,
  endings: ['.ts', '.tsx', '.js', '.jsx', '.mjs', '.cjs', '.vue', '.d.ts', '.json'].flatMap((ending) => [
    ending,
    `/index${ending}`,
  ]),
}
const languages: Record<string, Language> = {
  ...Object.fromEntries(
    ['.ts', '.tsx', '.js', '.jsx', '.mjs', '.cjs', '.vue'].map((extension) => [extension, scripts]),
  ),
  ...Object.fromEntries(
    ['.c', '.cpp', '.cc', '.cxx', '.h', '.hpp'].map((extension) => [
      extension,
      { imports: /^\s*#\s*include\s*"(\.[^"]+)"/gm, endings: [] },
    ]),
  ),
  '.rs': { imports: /^\s*(?:pub(?:\([^)]*\))?\s+)?mod\s+(\w+)\s*;/gm, endings: ['.rs', '/mod.rs'] },
  '.rb': { imports: /^\s*require_relative\s*\(?\s*["']([^"']+)["']/gm, endings: ['.rb'] },
}

/** Returns imports of local files that don't exist. This is only a hint, because the model may create them next. */
export function findMissingImports(path: string, text: string): string[] {
  const language = languages[extname(path).toLowerCase()]
  if (!language) return []
  return [...text.matchAll(language.imports)].flatMap((found) => {
    const name = found[1] ?? found[2] ?? ''
    const folders = [dirname(path), path.replace(/\.rs$/, '')] // a Rust module may have a folder for its submodules
    if (folders.some((folder) => exists(resolve(folder, name.replace(/[?#].*/, '')), language))) return []
    const line = text.slice(0, found.index + found[0].indexOf(name)).split('\n').length
    return [
      `引用缺失：第 ${line} 行引用的本地模块 '${name}' 在磁盘上找不到对应文件（请检查相对路径与文件名拼写）`,
    ]
  })
}

function exists(target: string, { endings }: Language): boolean {
  // In TypeScript, "./x.js" may refer to x.ts.
  const bare = target.replace(/\.[cm]?jsx?$/, '')
  return [
    target,
    ...endings.map((ending) => target + ending),
    ...endings.map((ending) => bare + ending),
  ].some((path) => existsSync(path))
}
