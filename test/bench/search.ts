import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { Program, removeFolder } from '../program'
import { median, report } from './figures'

const runs = 7
const folders = 1000
const filesInEach = 50
const pattern = 'needle[0-9]+'

/**
 * Compares searches over 50,000 files with `grep -r`: the agent's `content-search`, and the code editor's search for
 * text and file names. Also measures how long the main process blocks other calls.
 */
export async function measureSearch(): Promise<boolean> {
  const folder = mkdtempSync(join(tmpdir(), 'quorvel-search-'))
  fill(folder)
  const program = await Program.start()
  try {
    await searchInProgram(program.page, folder) // starts the worker threads and fills the system's file cache
    const own: number[] = []
    const editors: number[] = []
    const names: number[] = []
    const grep: number[] = []
    const pauses: number[] = []
    for (let run = 0; run < runs; run++) {
      const search = await searchInProgram(program.page, folder)
      if (search.total !== folders) throw new Error(`found ${search.total} lines instead of ${folders}`)
      own.push(search.time)
      pauses.push(search.pause)
      const editor = await searchInEditor(program.page, folder)
      editors.push(editor.time)
      names.push(...editor.names)
      grep.push(timeOfGrep(folder))
    }
    console.log(`搜索 5 万个文件 ${Math.round(median(own))} ms，grep -r ${Math.round(median(grep))} ms`)
    return [
      report('搜索用时与 grep -r 之比', median(own) / median(grep), 1.5, '倍'),
      report('编辑器的搜索用时与 grep -r 之比', median(editors) / median(grep), 1.5, '倍'),
      report('打字时按名称查找文件', median(names), 50, 'ms'),
      report('搜索时主进程的最长停顿（各次的中位数）', median(pauses), 100, 'ms'),
    ].every(Boolean)
  } finally {
    await program.discard()
    await removeFolder(folder)
  }
}

/** Creates source files of ordinary size. One in each folder contains a matching line. */
function fill(root: string): void {
  for (let at = 0; at < folders; at++) {
    const folder = join(root, `part${at % 40}`, `module${at}`)
    mkdirSync(folder, { recursive: true })
    for (let file = 0; file < filesInEach; file++) {
      const lines = Array.from(
        { length: 50 },
        (_, line) => `export const value${line} = compute(${at}, ${file})\n`,
      )
      if (file === 0) lines.push(`// needle${at}\n`)
      writeFileSync(join(folder, `file${file}.ts`), lines.join(''))
    }
  }
}

/** Runs the agent's search. Meanwhile the page makes small calls and records the longest delay. */
function searchInProgram(page: Page, workspacePath: string) {
  return page.evaluate(
    async (pattern, workspacePath) => {
      const end = new AbortController()
      let pause = 0
      const asking = (async () => {
        while (!end.signal.aborted) {
          const asked = performance.now()
          await hostApi.tools.getSecurityLevel('content-search')
          pause = Math.max(pause, performance.now() - asked)
          await new Promise((next) => setTimeout(next, 2))
        }
      })()
      const start = performance.now()
      const args = { pattern, caseSensitive: true }
      const answer = await hostApi.tools.execute({ name: 'content-search', args, context: { workspacePath } })
      const time = performance.now() - start
      end.abort()
      await asking
      if (!answer.success) throw new Error(answer.error)
      return { time, pause, total: (answer.data as { total: number }).total }
    },
    pattern,
    workspacePath,
  )
}

/** Searches the whole folder, which ends at the maximum number of hits, and then for a file name letter by letter. */
function searchInEditor(page: Page, folder: string) {
  return page.evaluate(async (folder) => {
    const timeOf = async (action: () => Promise<unknown>) => {
      const start = performance.now()
      await action()
      return performance.now() - start
    }
    const query = 'needle[0-9]+7$'
    const time = await timeOf(() =>
      hostApi.workspace.searchFiles(folder, { query, matchCase: true, useRegex: true }),
    )
    const names: number[] = []
    for (let letters = 1; letters <= 'module99/file4'.length; letters++)
      names.push(await timeOf(() => hostApi.workspace.findFiles(folder, 'module99/file4'.slice(0, letters))))
    return { time, names }
  }, folder)
}

function timeOfGrep(folder: string): number {
  const start = performance.now()
  const { error } = spawnSync('grep', ['-rnE', pattern, folder], { maxBuffer: 1e8 })
  if (error) throw error
  return performance.now() - start
}
