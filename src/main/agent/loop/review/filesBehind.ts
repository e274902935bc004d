import { readdir, readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, extname, join, parse, sep } from 'node:path'
import { isSubPath } from '../../../base/files/paths'
import { SKIPPED_BY_TOOLS } from '../../../workspace/folders/skippedFolders'
import { importedFiles } from '../../../workspace/locate/importedFiles'

const largestFile = 1_000_000
const mostFiles = 2000
const deepest = 12

/** In an Electron project the two ends of a call stand in files that import nothing of each other. */
const bridge = /electronAPI|ipcRenderer|contextBridge|exposeInMainWorld/
const channel = /ipcRenderer\.(?:invoke|send|on)\(\s*["'`]([^"'`\n]+)["'`]/g

/** What one must read with the changed files to judge them: what they import, and the other ends of their calls. */
export async function filesBehind(changed: string[], signal: AbortSignal): Promise<string[]> {
  const texts = await Promise.all(changed.map(readCode))
  const direct = texts.flatMap((text, at) => importedFiles(changed[at] ?? '', text))
  const joined = [...texts, ...(await Promise.all(direct.map(readCode)))].join('\n')
  const root = bridge.test(joined) ? await projectOf(changed) : undefined
  if (!root) return direct
  const channels = [...joined.matchAll(channel)].map(([, name = '']) => name)
  const isOtherEnd = (text: string) =>
    /exposeInMainWorld|contextBridge/.test(text) ||
    (/ipcMain\s*\.\s*handle\s*\(/.test(text) &&
      (channels.length === 0 ||
        channels.some((name) => text.includes(`'${name}'`) || text.includes(`"${name}"`))))
  return [...direct, ...(await findFilesByContent(root, isOtherEnd, signal))]
}

/** Empty for a file that can't be read, or is none to read. */
export async function readCode(file: string): Promise<string> {
  const found = await stat(file).catch(() => undefined)
  if (!found?.isFile() || found.size > largestFile) return ''
  return readFile(file, 'utf8').catch(() => '')
}

/** The folder with the package.json around all files; never one that holds more than a project. */
async function projectOf(files: string[]): Promise<string | undefined> {
  const isTooWide = (folder: string) => folder === parse(folder).root || isSubPath(folder, homedir())
  let common = dirname(files[0] ?? '')
  while (!files.every((file) => file.startsWith(common + sep)) && !isTooWide(common)) common = dirname(common)
  for (let folder = common; !isTooWide(folder); folder = dirname(folder))
    if (await stat(join(folder, 'package.json')).catch(() => undefined)) return folder
  return isTooWide(common) ? undefined : common
}

async function findFilesByContent(
  root: string,
  holds: (text: string) => boolean,
  signal: AbortSignal,
): Promise<string[]> {
  const found: string[] = []
  let folders = [root]
  for (let depth = 0, read = 0; folders.length > 0 && depth <= deepest; depth++) {
    const next: string[] = []
    for (const folder of folders)
      for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
        signal.throwIfAborted()
        const path = join(folder, entry.name)
        if (entry.name.startsWith('.') || SKIPPED_BY_TOOLS.has(entry.name)) continue
        if (entry.isDirectory()) next.push(path)
        if (!entry.isFile() || !['.js', '.ts', '.cjs', '.mjs'].includes(extname(path))) continue
        if (++read > mostFiles) return found
        if (holds(await readCode(path))) found.push(path)
      }
    folders = next
  }
  return found
}
