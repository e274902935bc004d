/*
 * Carries out the one task that it gets as start data, and posts news about it to the thread that
 * started it. A search passes on batches of hits as the folder is walked; a replacement answers
 * path by path with the new text or an error, and leaves the writing to the receiver.
 */
import { readFileSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import { messageOf } from '../../../shared/result'
import type { ReplaceOptions, SearchHit, SearchOptions } from '../../../shared/hostApi/workspace'
import { decodeText } from '../files/fileText'
import { searchFolder } from './searchFolder'
import { replaceMatches, searchPattern } from './searchPattern'

export type SearchTask =
  | { kind: 'search'; root: string; options: SearchOptions }
  | { kind: 'replace'; paths: string[]; options: ReplaceOptions }

/** A replaced text is handed over and not written here, where the time limit could cut a file in two. */
export type SearchNews =
  | { kind: 'hits'; hits: SearchHit[] }
  | { kind: 'replaced'; path: string; text?: string }
  | { kind: 'failed'; path: string; error: string }

const signOfLifeMs = 500

run(workerData as SearchTask, (news) => parentPort?.postMessage(news))

function run(task: SearchTask, tell: (news: SearchNews) => void): void {
  if (task.kind === 'replace') {
    for (const path of task.paths) tell(replaceInText(path, task.options))
    return
  }
  let told = Date.now()
  for (const hits of searchFolder(task.root, task.options)) {
    // Empty batches are dropped until 500 ms have passed since the last news; then one is sent as
    // a sign of life. A pattern stuck inside searchFolder sends nothing, so the receiver can
    // notice the silence.
    if (hits.length === 0 && Date.now() - told < signOfLifeMs) continue
    tell({ kind: 'hits', hits })
    told = Date.now()
  }
}

function replaceInText(path: string, options: ReplaceOptions): SearchNews {
  const pattern = searchPattern(options)
  if (!pattern) return { kind: 'failed', path, error: '搜索表达式无效' }
  try {
    const { content, undecodable } = decodeText(readFileSync(path))
    if (undecodable) return { kind: 'failed', path, error: '文件不是 UTF-8 文本，未作替换' }
    const text = replaceMatches(content, pattern, options)
    // Without a text there is nothing to write, because the replacement left the content as it
    // was.
    return text === content ? { kind: 'replaced', path } : { kind: 'replaced', path, text }
  } catch (error) {
    return { kind: 'failed', path, error: messageOf(error) }
  }
}
