import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { runGit } from '../../workspace/runGit'

/** Staged files count as settled: git would commit the marks of both sides along with the text. */
export async function refuseMarkedConflicts(folder: string, paths?: string[]): Promise<void> {
  const at = paths ? folder : (await runGit(['rev-parse', '--show-toplevel'], { folder })).slice(0, -1)
  const entries = (await runGit(['ls-files', '--unmerged', '-z'], { folder: at })).split('\0')
  const names = new Set(entries.filter(Boolean).map((entry) => entry.slice(entry.indexOf('\t') + 1)))
  for (const name of names) {
    if (paths && !paths.includes(name)) continue
    const text = await readFile(join(at, name), 'utf8').catch(() => '') // one side may have deleted it
    if (/^<{7} /m.test(text)) throw new Error(`「${name}」里还标着合并冲突（<<<<<<<），请先改好并保存`)
  }
}
