/*
 * Searches a project's source text for the pieces that join a desktop page to its main process,
 * but only if the goal names trouble of that kind. A word found in the goal starts the check, and
 * a package.json that names no desktop shell ends it as passed. Otherwise the sources are read
 * once, joined into two texts and searched with one pattern per piece. The result lists the pieces
 * that are missing, or advises a restart if none is.
 */
import { readFile } from 'node:fs/promises'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isFolder } from '../../../base/files/fileEntry'
import { readTextOf } from '../../../tools/commands/projectFiles'
import { listFolder } from '../../../workspace/files/listFolder'
import { type CheckResult, passed } from '../checks/CheckResult'

const wiringWord = /electronAPI|preload|contextBridge|ipcRenderer|webPreferences/i
const desktopShell = /"(?:electron|electron-[\w-]+|@electron\/[\w-]+|nw|nwjs)"\s*:/
const sourceName = /\.(?:[jt]sx?|vue|[mc]js)$/
/**
 * A plain .js or .ts file is a source but not a page, so electronAPI in preload.ts alone doesn't
 * satisfy the search for its use in the page.
 */
const pageName = /\.(?:vue|[jt]sx)$/
const mostFiles = 2000

/** The word of a goal that tells of trouble between a desktop shell's page and its main process. */
function detectRuntimeSymptom(goal: string): string | undefined {
  return wiringWord.exec(goal)?.[0]
}

/** Looks for all three pieces that such a page needs to reach its main process. */
export async function verifyRuntimeWiring(goal: string, folder: string): Promise<CheckResult> {
  const signal = detectRuntimeSymptom(goal)
  if (!signal || !folder || !isFolder(folder)) return passed
  const manifest = join(folder, 'package.json')
  if (existsSync(manifest) && !desktopShell.test(readTextOf(manifest))) return passed
  const { sources, pages } = await readSources(folder)
  const missing = [
    !/contextBridge\.exposeInMainWorld\s*\(/i.test(sources) &&
      'preload 脚本未调用 contextBridge.exposeInMainWorld 暴露 API',
    !/webPreferences[^]{0,500}?preload\s*:/.test(sources) &&
      '主进程 webPreferences.preload 未指向 preload 脚本',
    !/electronAPI|\bwindow\.electron\b/i.test(pages) && '渲染进程未引用 window.electronAPI',
  ].filter((text) => text !== false)
  if (missing.length === 0) {
    const note =
      '代码层接线已接通（preload 暴露 API + 主进程加载 preload + 渲染进程引用）。运行时报错多属"旧包未重启"，请重启应用后确认；验证器无法在静态门禁中确认运行时。'
    return { ok: true, output: '', note }
  }
  const title = `[运行时接线验收未达成] 检测到 Electron/preload 类运行时错误（${signal}），但代码层接线仍有缺失：`
  return { ok: false, output: [title, ...missing.map((text) => `  ❌ ${text}`)].join('\n') }
}

async function readSources(folder: string): Promise<{ sources: string; pages: string }> {
  const ignored = (path: string) => path.split('/').at(-1)!.startsWith('.')
  const { entries } = await listFolder({ folder, depth: 11, limit: 10 * mostFiles, ignored })
  const names = entries.filter((name) => sourceName.test(name)).slice(0, mostFiles)
  // An unreadable file becomes an empty text instead of being dropped, because the filter below
  // finds the name of each text by its index.
  const texts = await Promise.all(names.map((name) => readFile(join(folder, name), 'utf8').catch(() => '')))
  const pages = texts.filter((_, at) => pageName.test(names[at]!))
  return { sources: texts.join('\n'), pages: pages.join('\n') }
}
