/*
 * Searches and replaces text in a worker thread, so that a slow pattern can be stopped from
 * outside. The worker reports news as it goes: hits are collected here, and replaced texts are
 * written to the files by this side. Both tasks share one watchdog, which ends a worker that stays
 * silent too long; what arrived before then still counts.
 */
import type { ReplaceOptions, SearchHit, SearchOptions } from '../../../shared/hostApi/workspace'
import { isSubPath } from '../../base/files/paths'
import { startWorker } from '../../base/processes/workers'
import type { SearchNews, SearchTask } from './fileSearch.worker'
import { writeText } from '../files/fileText'

/** No single file takes longer, unless the pattern tries endless combinations. */
const longestSilenceMs = 5000

/** Answers what was found until the pattern got stuck on a file. */
export async function searchFiles(root: string, options: SearchOptions): Promise<SearchHit[]> {
  const hits: SearchHit[] = []
  await runInWorker({ kind: 'search', root, options }, (news) => {
    if (news.kind === 'hits') hits.push(...news.hits)
  })
  return hits
}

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
  // Paths outside the root are never touched but count as errors: of 10 paths with 2 outside and 1
  // failing, 1 + 10 - 8 = 3.
  return { replacedCount: changed, errorCount: errors.length + paths.length - inside.length }
}

async function replaceInFiles(paths: string[], options: ReplaceOptions) {
  const errors: string[] = []
  const writes: Promise<void>[] = []
  let done = 0
  const finished = await runInWorker({ kind: 'replace', paths, options }, (news) => {
    // Counts every answer, even one without a new text, because the paths after this number are
    // reported as unanswered if the worker gets stuck.
    done++
    if (news.kind === 'failed') errors.push(news.error)
    if (news.kind !== 'replaced' || news.text === undefined) return
    writes.push(writeText(news.path, news.text))
  })
  const written = await Promise.allSettled(writes)
  for (const write of written) if (write.status === 'rejected') errors.push(String(write.reason))
  // With 5 paths and 2 answers, the last 3 get this error.
  if (!finished) errors.push(...paths.slice(done).map(() => '搜索表达式耗时过长，已停止'))
  return { changed: written.filter(({ status }) => status === 'fulfilled').length, errors }
}

/** Answers false when the worker was ended because it no longer got on. */
function runInWorker(task: SearchTask, onNews: (news: SearchNews) => void): Promise<boolean> {
  const worker = startWorker('fileSearch', task)
  return new Promise((resolve, reject) => {
    let silence: NodeJS.Timeout | undefined
    const waitOn = () => {
      clearTimeout(silence)
      silence = setTimeout(() => {
        // Must come before the end of the worker, whose exit resolves with true; only the first
        // call counts.
        resolve(false)
        void worker.terminate()
      }, longestSilenceMs)
    }
    // Starting the thread doesn't count as silence.
    worker.on('online', waitOn)
    worker.on('message', (news: SearchNews) => {
      waitOn()
      onNews(news)
    })
    worker.on('error', reject)
    worker.on('exit', () => {
      clearTimeout(silence)
      resolve(true)
    })
  })
}
