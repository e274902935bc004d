import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { realPathOf } from '../../base/files/paths'
import { runGit } from '../../workspace/runGit'
import { readConflicts } from './readRepository'

/** Throws if a file still contains conflict markers: once it is staged, git would commit them. */
export async function refuseMarkedConflicts(folder: string, paths?: string[]): Promise<void> {
  const top = (await runGit(['rev-parse', '--show-toplevel'], { folder })).slice(0, -1)
  const place = realPathOf(folder) // git uses real paths
  const asked = paths && new Set(paths.map((path) => resolve(place, path)))
  for (const name of await readConflicts(folder)) {
    const file = resolve(top, name)
    if (asked && !asked.has(file)) continue
    const text = await readFile(file, 'utf8').catch(() => '') // it may be deleted on one side
    if (/^<{7} /m.test(text)) throw new Error(`「${name}」里还标着合并冲突（<<<<<<<），请先改好并保存`)
  }
}
