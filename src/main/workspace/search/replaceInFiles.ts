/*
 * Replaces the matches of a search pattern in one or many files. Several files are read and
 * written at once, but their texts pass one by one through a single worker, which a call starts
 * for itself and closes at the end. A failure in one file is collected and doesn't stop the
 * others. Each successful change is handed to `former`, which can restore it later.
 */
import type { ReplaceOptions } from '../../../shared/hostApi/workspace'
import { KeyedQueue } from '../../../shared/KeyedQueue'
import { messageOf } from '../../../shared/result'
import { isSubPath } from '../../base/files/paths'
import { inParallel } from '../../../shared/inParallel'
import { RequestWorker } from '../../base/processes/RequestWorker'
import { TIMED_OUT, withTimeout } from '../../base/processes/withTimeout'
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
  // A batch only collects errors, so the one for this file is turned back into an exception.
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
  // Paths outside the root count as errors, too: with 4 paths, 3 of them inside, and 2 failures,
  // the count is 2 + 4 - 3 = 3.
  return { replacedCount: changed, errorCount: errors.length + paths.length - inside.length }
}

/** Replaces texts in a worker, which can be stopped if the pattern gets stuck. The files are written here. */
async function replaceInFiles(paths: string[], options: ReplaceOptions, former: ReplacedTexts) {
  const errors: string[] = []
  let changed = 0
  // Must come before the worker starts, because the worker takes it for granted that the options
  // give a valid pattern.
  if (!userPattern(options)) return { changed, errors: paths.map(() => '搜索表达式无效') }
  const replacer = new TextReplacer(options)
  await inParallel(paths, filesAtOnce, async (path) => {
    try {
      if (await replaceIn(path, replacer, former)) changed++
    } catch (error) {
      errors.push(messageOf(error))
    }
  })
  replacer.close()
  return { changed, errors }
}

async function replaceIn(path: string, replacer: TextReplacer, former: ReplacedTexts): Promise<boolean> {
  const { content } = await readText(path)
  const replaced = await replacer.replace(content)
  if (replaced === content) return false
  let change = { before: content, text: replaced }
  // The callback gets the text as it is at the time of writing. If that differs from what was read
  // above, the replacement is computed again, so that changes made meanwhile aren't overwritten.
  await changeFile(path, asUserChange(path), async (before = '') => {
    const isSame = before === content // else the file was changed meanwhile
    const text = isSame ? replaced : await replacer.replace(before)
    change = { before, text }
    return { text }
  })
  // Reached only if the write succeeded. `change` holds the texts of that write, not those of the
  // first read.
  former.keep(path, change.before, change.text)
  return true
}

/** Replaces texts in a worker, one after another. If the pattern gets stuck, all remaining texts fail, too. */
class TextReplacer {
  private readonly worker: RequestWorker
  private readonly queue = new KeyedQueue()
  private started: Promise<unknown> | undefined
  private problem: Error | undefined

  constructor(options: ReplaceOptions) {
    this.worker = new RequestWorker('replaceMatches', options)
  }

  replace(text: string): Promise<string> {
    // One key for all texts makes them wait for each other. The time limit of a text thus starts
    // with its own turn, not while it waits.
    return this.queue.run('replace', async () => {
      await (this.started ??= this.worker.ask('')) // the start doesn't count towards the time limit
      // Texts that were still waiting when the pattern got stuck end here, without asking the
      // closed worker.
      if (this.problem) throw this.problem
      const replacing = this.worker.ask<string>(text).catch(() => {
        throw new Error('替换后的文件太大')
      })
      const replaced = await withTimeout(replacing, longestMs)
      if (replaced !== TIMED_OUT) return replaced
      this.problem = new Error('搜索表达式耗时过长，已停止')
      this.close()
      throw this.problem
    })
  }

  /**
   * Runs twice after a timeout: once there and once at the end of the batch.
   */
  close(): void {
    this.worker.close(new Error('closed'))
  }
}
