import type { Worker } from 'node:worker_threads'
import type { ReplaceOptions } from '../../../shared/hostApi/workspace'
import { messageOf } from '../../../shared/result'
import { isSubPath } from '../../base/files/paths'
import { startWorker } from '../../base/processes/workers'
import { readText } from '../files/readText'
import { changeFile } from '../history/changeFile'
import { userChanging } from '../history/saveText'
import { userPattern } from './searchPattern'

/** No text takes longer, unless the pattern tries endless combinations. */
const longestMs = 5000

export async function replaceInFile(path: string, options: ReplaceOptions): Promise<{ replaced: boolean }> {
  const { changed, errors } = await replaceInFiles([path], options)
  if (errors[0]) throw new Error(errors[0])
  return { replaced: changed > 0 }
}

export async function replaceAllFiles(
  root: string,
  paths: string[],
  options: ReplaceOptions,
): Promise<{ replacedCount: number; errorCount: number }> {
  const inside = paths.filter((path) => isSubPath(root, path))
  const { changed, errors } = await replaceInFiles(inside, options)
  return { replacedCount: changed, errorCount: errors.length + paths.length - inside.length }
}

/** The texts are made in a thread, which ends when the pattern gets stuck; files are only written here. */
async function replaceInFiles(paths: string[], options: ReplaceOptions) {
  const errors: string[] = []
  let changed = 0
  if (!userPattern(options)) return { changed, errors: paths.map(() => '搜索表达式无效') }
  const thread = new ReplacingThread(options)
  for (const path of paths)
    try {
      if (await replaceIn(path, thread)) changed++
    } catch (error) {
      errors.push(messageOf(error))
    }
  thread.end()
  return { changed, errors }
}

async function replaceIn(path: string, thread: ReplacingThread): Promise<boolean> {
  const { content } = await readText(path)
  if ((await thread.replace(content)) === content) return false
  // Read anew in its turn, since a task may have written the file meanwhile.
  await changeFile(path, userChanging(path), async (before = '') => ({ text: await thread.replace(before) }))
  return true
}

class ReplacingThread {
  private readonly worker: Worker
  private isStuck = false

  constructor(options: ReplaceOptions) {
    this.worker = startWorker('replaceMatches', options)
  }

  /** Fails when the pattern takes for ever, and from then on. */
  replace(text: string): Promise<string> {
    return new Promise((resolve, reject) => {
      const fail = () => {
        this.isStuck = true
        this.end()
        reject(new Error('搜索表达式耗时过长，已停止'))
      }
      if (this.isStuck) return fail()
      const limit = setTimeout(fail, longestMs)
      this.worker.once('message', (replaced: string) => {
        clearTimeout(limit)
        resolve(replaced)
      })
      this.worker.postMessage(text)
    })
  }

  end(): void {
    void this.worker.terminate()
  }
}
