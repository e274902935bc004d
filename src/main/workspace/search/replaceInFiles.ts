import type { Worker } from 'node:worker_threads'
import type { ReplaceOptions } from '../../../shared/hostApi/workspace'
import { messageOf } from '../../../shared/result'
import { isSubPath } from '../../base/files/paths'
import { inParallel } from '../../base/processes/inParallel'
import { startWorker } from '../../base/processes/startWorker'
import { readText } from '../files/readText'
import { changeFile } from '../history/changeFile'
import { asUserChange } from '../history/saveText'
import { ReplacedTexts } from './ReplacedTexts'
import { userPattern } from './searchPattern'

/** No text takes longer, unless the pattern backtracks endlessly. */
const longestMs = 5000
const filesAtOnce = 8

export async function replaceInFile(
  path: string,
  options: ReplaceOptions,
  former = new ReplacedTexts(),
): Promise<{ replaced: boolean }> {
  const { changed, errors } = await replaceInFiles([path], options, former)
  if (errors[0]) throw new Error(errors[0])
  return { replaced: changed > 0 }
}

export async function replaceAllFiles(
  root: string,
  paths: string[],
  options: ReplaceOptions,
  former = new ReplacedTexts(),
): Promise<{ replacedCount: number; errorCount: number }> {
  const inside = paths.filter((path) => isSubPath(root, path))
  const { changed, errors } = await replaceInFiles(inside, options, former)
  return { replacedCount: changed, errorCount: errors.length + paths.length - inside.length }
}

/** Replaces texts in a worker, which can be stopped if the pattern gets stuck. The files are written here. */
async function replaceInFiles(paths: string[], options: ReplaceOptions, former: ReplacedTexts) {
  const errors: string[] = []
  let changed = 0
  if (!userPattern(options)) return { changed, errors: paths.map(() => '搜索表达式无效') }
  const thread = new ReplacingThread(options)
  await inParallel(paths, filesAtOnce, async (path) => {
    try {
      if (await replaceIn(path, thread, former)) changed++
    } catch (error) {
      errors.push(messageOf(error))
    }
  })
  thread.end()
  return { changed, errors }
}

async function replaceIn(path: string, thread: ReplacingThread, former: ReplacedTexts): Promise<boolean> {
  const { content } = await readText(path)
  const replaced = await thread.replace(content)
  if (replaced === content) return false
  let change = { before: content, text: replaced }
  await changeFile(path, asUserChange(path), async (before = '') => {
    const isSame = before === content // else the file was changed meanwhile
    const text = isSame ? replaced : await thread.replace(before)
    change = { before, text }
    return { text }
  })
  former.keep(path, change.before, change.text)
  return true
}

interface Request {
  resolve(replaced: string): void
  reject(error: Error): void
}

/** Replaces texts in a worker, in the order of the requests. If it gets stuck, all remaining requests fail. */
class ReplacingThread {
  private readonly worker: Worker
  private readonly requests: Request[] = []
  private limit: NodeJS.Timeout | undefined
  /** Why the thread was ended early. */
  private problem: Error | undefined

  constructor(options: ReplaceOptions) {
    this.worker = startWorker('replaceMatches', options)
    this.worker.on('error', () => this.giveUp('替换后的文件太大'))
    this.worker.on('online', () => this.limitNext())
    this.worker.on('message', (replaced: string) => {
      this.requests.shift()!.resolve(replaced)
      this.limitNext()
    })
  }

  replace(text: string): Promise<string> {
    return new Promise((resolve, reject) => {
      if (this.problem) return reject(this.problem)
      this.requests.push({ resolve, reject })
      this.worker.postMessage(text)
      if (this.requests.length === 1) this.limitNext()
    })
  }

  end(): void {
    clearTimeout(this.limit)
    void this.worker.terminate()
  }

  private limitNext(): void {
    clearTimeout(this.limit)
    if (this.requests.length > 0)
      this.limit = setTimeout(() => this.giveUp('搜索表达式耗时过长，已停止'), longestMs)
  }

  private giveUp(reason: string): void {
    this.problem = new Error(reason)
    this.end()
    for (const { reject } of this.requests.splice(0)) reject(this.problem)
  }
}
