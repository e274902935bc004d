/*
 * Does the searching in one of FolderSearch's threads. Each message brings tasks: opening a folder
 * adds tasks for its subfolders and batches of its files, and a batch is searched file by file.
 * While it works, the thread reports hits and hands surplus tasks to idle threads by way of the
 * main thread. The state below outlives a message, because several messages can belong to the same
 * search.
 */
import { closeSync, openSync, readSync } from 'node:fs'
import { relative, sep } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import { isReadableDocument } from '../../../shared/isReadableDocument'
import { entriesIn } from '../../base/files/fileEntry'
import { realPathOf } from '../../base/files/paths'
import { userDataFolder } from '../../base/program/appFolders'
import { anyGlob, nameMatcher } from '../../base/text/glob'
import { formatOf, textOf } from '../files/textFormat'
import { PACKAGES_AND_CACHES } from '../folders/skippedFolders'
import { audiences, excerptOf } from './audiences'
import { type LineMatch, LinePattern } from './LinePattern'
import { type FromWorker, type Hit, type SearchRequest, SHARED, type Task, type ToWorker } from './messages'

/**
 * The stop flag is checked and work is shared only between tasks, so this bounds the wait. A
 * folder with 250 files gives batches of 100, 100 and 50.
 */
const FILES_PER_TASK = 100
const HITS_EVERY_MS = 100
/**
 * Must stay well below LONGEST_SILENCE_MS in FolderSearch, which ends a search when no thread has
 * reported for that long.
 */
const HEARTBEAT_MS = 500
const TOO_LARGE = Symbol('too large')

const shared = new Int32Array(workerData as SharedArrayBuffer)
// One byte more than the size limit, to detect files that exceed it.
const buffer = Buffer.allocUnsafeSlow(
  Math.max(...Object.values(audiences).map((one) => one.maxFileBytes)) + 1,
)

interface Search {
  id: number
  request: SearchRequest
  isExcluded: (path: string) => boolean
  isWanted: (path: string) => boolean
  /** The path of the program's own data, which is skipped if it lies below the folder. */
  ownData: string
  pattern?: LinePattern
}

let search: Search | undefined
/**
 * A stack: the last task is taken first, and postponed files wait at the front.
 */
let tasks: Task[] = []
let deferred: Task[] = []
let hits: Hit[] = []
let partial: string[] = []
let tooLarge: string[] = []
let documents: string[] = []
/**
 * Counts the hits this thread has kept for the whole search, whereas `total` starts again at 0
 * after each report.
 */
let kept = 0
let total = 0
let reported = 0
let hitsReported = 0

parentPort!.on('message', (message: ToWorker) => {
  // More tasks of the same search must keep its LinePattern, which holds the time already spent on
  // long lines, and the count of kept hits.
  if (search?.id !== message.search) {
    search = prepare(message)
    kept = 0
    hitsReported = 0
  }
  tasks = message.tasks
  for (
    let task = tasks.pop();
    task && Atomics.load(shared, SHARED.stoppedSearch) !== search.id;
    task = tasks.pop()
  ) {
    if (task.files) searchFilesOf(search, task, task.files)
    else openFolder(search, task.folder)
    // Of 5 tasks, the 3 oldest are given away. The idle thread is reserved first, so that the main
    // thread surely has one to assign them to.
    if (tasks.length > 1 && reserveIdleThread())
      report({ spare: tasks.splice(0, Math.ceil(tasks.length / 2)) })
    else reportWhenDue()
  }
  // This is sent after a stop too, since the main thread waits until all threads are idle. It then
  // hands out the deferred folders as a new round, which puts packages and caches last.
  report({ idle: true, deferred })
  deferred = []
})

function prepare({ search: id, request }: ToWorker): Search {
  const isIncluded = request.include ? anyGlob(request.include) : () => true
  const isNamed = request.name ? nameMatcher(request.name) : () => true
  return {
    id,
    request,
    isExcluded: anyGlob(request.exclude),
    isWanted: (path) => isIncluded(path) && isNamed(path),
    ownData: relative(realPathOf(request.folder), realPathOf(userDataFolder())).split(sep).join('/'),
    pattern: request.line && new LinePattern(request.line),
  }
}

function openFolder({ request, isExcluded, isWanted, ownData, pattern }: Search, folder: string): void {
  const { skippedIn, excludesFolders } = audiences[request.audience]
  const isSkipped = skippedIn(folder, request.scope ?? {})
  let files: string[] = []
  for (const entry of entriesIn(`${request.folder}/${folder}`)) {
    const path = folder + entry.name
    const isFolder = entry.isDirectory()
    if (isSkipped(entry.name, isFolder) || path === ownData) continue
    if (isFolder) {
      // The slash at the end lets paths be made by simply appending a name; the top folder is the
      // empty string.
      const task = { folder: `${path}/` }
      if (!excludesFolders || !isExcluded(path))
        (PACKAGES_AND_CACHES.has(entry.name) ? deferred : tasks).push(task)
      continue
    }
    // Links, pipes and devices are found by name, but their content is never read.
    if ((pattern && !entry.isFile()) || !isWanted(path) || isExcluded(path)) continue
    files.push(entry.name)
    if (files.length < FILES_PER_TASK) continue
    tasks.push({ folder, files })
    files = []
  }
  if (files.length > 0) tasks.push({ folder, files })
}

function searchFilesOf(
  { request, pattern }: Search,
  { folder, isPostponed = false }: Task,
  files: string[],
): void {
  const { maxFileBytes } = audiences[request.audience]
  for (const name of files) {
    const path = folder + name
    // The limit holds per thread, so four threads may together send more hits than asked for, and
    // FolderSearch cuts them. At 0, matches are still counted.
    const room = request.limit - kept
    if (!pattern) {
      add(1, room > 0 ? [{ path }] : [])
      continue
    }
    if (isReadableDocument(name)) {
      documents.push(path)
      continue
    }
    const text = request.texts?.get(path) ?? readText(`${request.folder}/${path}`, maxFileBytes)
    if (text === TOO_LARGE) tooLarge.push(path)
    if (typeof text !== 'string') continue
    const found = pattern.findIn(text, room, isPostponed)
    if (!found) {
      // Slow files are taken last, so they don't hold up the others. With `isPostponed` set,
      // findIn no longer returns undefined, so a file comes back only once.
      tasks.unshift({ folder, files: [name], isPostponed: true })
      continue
    }
    if (found.isPartial) partial.push(path)
    add(
      found.total,
      found.matches.map((match) => hitOf(path, match, request, pattern)),
    )
    if (found.total > 0) reportWhenDue()
  }
}

function hitOf(path: string, match: LineMatch, request: SearchRequest, pattern: LinePattern): Hit {
  const [start, end] = excerptOf(match, audiences[request.audience])
  const hit = { path, line: match.line, text: match.text.slice(start, end), column: match.at }
  if (!request.withMarks) return hit
  const ranges = pattern.rangesIn(match, end)
  // Marks count from the start of the excerpt, but `column` from the start of the line: a match at
  // 5000 in an excerpt from 4950 is marked at 50.
  return { ...hit, marks: ranges.map(([from, to]) => [from - start, Math.min(to, end) - start]) }
}

function add(count: number, found: Hit[]): void {
  total += count
  kept += found.length
  hits.push(...found)
}

/** Returns undefined if the file isn't a text or can't be read. */
function readText(path: string, maxBytes: number): string | typeof TOO_LARGE | undefined {
  let file: number | undefined
  try {
    file = openSync(path, 'r')
    const length = readSync(file, buffer, 0, maxBytes + 1, null)
    const bytes = buffer.subarray(0, length)
    // UTF-16 text contains zero bytes too, so they mean a binary file only if there is no byte
    // order mark.
    if (bytes.includes(0) && !formatOf(bytes).hasByteOrderMark) return undefined
    return length > maxBytes ? TOO_LARGE : textOf(bytes)
  } catch {
    return undefined
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

function reserveIdleThread(): boolean {
  if (Atomics.load(shared, SHARED.idleThreads) <= 0) return false
  // Atomics.sub returns the value before. If two threads see 1 idle thread, one gets 1 and wins;
  // the other gets 0 and must add its 1 back.
  if (Atomics.sub(shared, SHARED.idleThreads, 1) > 0) return true
  Atomics.add(shared, SHARED.idleThreads, 1)
  return false
}

/**
 * Sends new hits or a sign of life if the last report was some time ago, since the pattern may get stuck on the next
 * file.
 */
function reportWhenDue(): void {
  const now = Date.now()
  if (hits.length > 0 ? now - hitsReported > HITS_EVERY_MS : now - reported > HEARTBEAT_MS) report({})
}

function report(more: Partial<FromWorker>): void {
  // postMessage copies the data before it returns, so the lists can be replaced right after it.
  parentPort!.postMessage({ hits, total, partial, tooLarge, documents, ...more } satisfies FromWorker)
  reported = Date.now()
  if (hits.length > 0) hitsReported = reported
  hits = []
  partial = []
  tooLarge = []
  documents = []
  total = 0
}
