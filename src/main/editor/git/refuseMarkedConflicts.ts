import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { realPathOf } from '../../base/files/paths'
import { runGit } from '../../workspace/runGit'
import { readConflicts } from './readRepository'

/** Staged files count as settled: git would commit the marks of both sides along with the text. */
export async function refuseMarkedConflicts(folder: string, paths?: string[]): Promise<void> {
  const top = (await runGit(['rev-parse', '--show-toplevel'], { folder })).slice(0, -1)
  const place = realPathOf(folder) // as git names it
  const asked = paths && new Set(paths.map((path) => resolve(place, path)))
  for (const name of await readConflicts(folder)) {
    const file = resolve(top, name)
    if (asked && !asked.has(file)) continue
    const text = await readFile(file, 'utf8').catch(() => '') // one side may have deleted it
    if (/^<{7} /m.test(text)) throw new Error(`「${name}」里还标着合并冲突（<<<<<<<），请先改好并保存`)
  }
}
