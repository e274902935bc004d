import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, extname, join } from 'node:path'
import { entryAt } from '../../base/files/fileEntry'
import { literalPattern } from '../../base/text/literalPattern'
import { readBeginning } from '../files/readBeginning'
import { isPathAllowed, listedPath, type WorkPlace, workspaceOf } from '../folders/pathRules'
import { SKIPPED_BY_TOOLS } from '../folders/skippedFolders'
import { entryOf, isUnchanged } from '../snapshots/fileState'
import type { FileEntry } from '../snapshots/snapshotLog'
import { importedFiles } from './importedFiles'

const PREVIEW_SOURCE_EXTENSIONS = new Set([
  '.ts',
  '.tsx',
  '.js',
  '.jsx',
  '.vue',
  '.py',
  '.java',
  '.go',
  '.rs',
  '.css',
  '.scss',
  '.html',
  '.json',
  '.mjs',
  '.cjs',
  '.mts',
  '.cts',
  '.svelte',
])
const mostForward = 8
const mostReverse = 6
const searchedLength = 20_000
const shownLength = 6000

/** A file that imports or is imported by another one, as text for the model. */
interface DependencyBlock {
  path: string
  /** The beginning of the file, or all of a short file. */
  content: string
  text: string
}

/** Returns previews of the files that a file imports and of those that import it, only from the task's folders. */
export async function dependencyBlocks(path: string, place: WorkPlace): Promise<DependencyBlock[]> {
  const workspace = workspaceOf(place)
  const name = basename(path)
  const isOpen = (file: string) => isPathAllowed(file, place.workspacePath, place.allowedPaths)
  const imported = importedFiles(path, await readBeginning(path, searchedLength))
  const forward = imported.filter((file) => hasInterface(file) && isOpen(file)).slice(0, mostForward)
  const reverse = (await resolveReverseImports(path, workspace)).filter(isOpen).slice(0, mostReverse)
  const blocks = await Promise.all([
    ...forward.map((file) => blockOf(file, `正向依赖（${name} 引用了它）`, place)),
    ...reverse.map((file) => blockOf(file, `反向依赖（它引用了 ${name}）`, place)),
  ])
  return blocks.filter((block) => block !== undefined)
}

/** Whether a file is source code that others can use, unlike a picture or a font. */
const hasInterface = (file: string) => PREVIEW_SOURCE_EXTENSIONS.has(extname(file))

export function formatDependencyPreview(path: string, blocks: DependencyBlock[]): string {
  if (blocks.length === 0) return ''
  const heading = `## 关联文件预览（改 ${basename(path)} 前请先对齐这些文件的接口/导出/签名，避免跨文件不匹配）`
  return [heading, ...blocks.map(({ text }) => text)].join('\n')
}

async function blockOf(
  path: string,
  relation: string,
  place: WorkPlace,
): Promise<DependencyBlock | undefined> {
  const text = await readBeginning(path, shownLength + 1)
  if (!text) return undefined
  const head =
    text.length > shownLength ? `${text.slice(0, shownLength)}\n…(已截断，仅展示头部用于对齐接口)` : text
  return {
    path,
    content: text.slice(0, shownLength),
    text: `### ${relation}: ${listedPath(path, place)}\n\`\`\`\n${head}\n\`\`\``,
  }
}

async function resolveReverseImports(path: string, root: string): Promise<string[]> {
  const name = basename(path).replace(/\.(?:tsx?|jsx?|vue|py|go|rs|java)$/, '')
  if (!name || !existsSync(root)) return []
  const imported = new RegExp(
    `["']\\.{1,2}/(?:[^"']*[^\\w"'])?${literalPattern(name)}(?:\\.(?:tsx?|jsx?|vue|py|go|rs|java))?["']`,
  )
  const files = (await sourcesIn(root)).filter((file) => file !== path)
  const imports = await Promise.all(files.map(nearImports))
  return files.filter((_, at) => imported.test(imports[at]!))
}

const readImports = new Map<string, { entry: FileEntry; imports: string }>()
const mostRemembered = 2000

/** Returns the quoted relative paths in a file. They are cached until the file changes. */
async function nearImports(file: string): Promise<string> {
  const found = entryAt(file) // fast, because its folder was just listed
  if (!found) return ''
  const known = readImports.get(file)
  if (known && isUnchanged(known.entry, found)) return known.imports
  const text = await readBeginning(file, searchedLength)
  const imports = (text.match(/(["'])\.{1,2}\/[^"']*["']/g) ?? []).join('\n')
  if (readImports.size >= mostRemembered) readImports.clear()
  readImports.set(file, { entry: entryOf(found), imports })
  return imports
}

const mostSearched = 150

async function sourcesIn(root: string): Promise<string[]> {
  const found: string[] = []
  const folders = [root]
  for (let folder = folders.pop(); folder; folder = folders.pop()) {
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      const file = join(folder, entry.name)
      if (entry.isDirectory() && !SKIPPED_BY_TOOLS.has(entry.name) && !entry.name.startsWith('.'))
        folders.push(file)
      if (entry.isFile() && PREVIEW_SOURCE_EXTENSIONS.has(extname(entry.name))) found.push(file)
      if (found.length === mostSearched) return found
    }
  }
  return found
}
