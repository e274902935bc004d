import { closeSync, openSync, readdirSync, readSync, type Dirent } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import { globMatcher, nameMatcher } from '../../base/text/glob'
import { ignoreTest, type PathTest } from '../files/listFolder'
import { SKIPPED_BY_TOOLS } from '../folders/skippedFolders'
import { LinePattern } from './linePattern'
import {
  MAX_FILE_BYTES,
  type FromWorker,
  type Hit,
  type SearchRequest,
  type Task,
  type ToWorker,
} from './messages'

const FILES_PER_TASK = 100
const REPORT_EVERY_MS = 100

/** How many threads wait for work. */
const waiting = new Int32Array(workerData as SharedArrayBuffer)
// One byte more than a file may have shows that it is too big.
const buffer = Buffer.allocUnsafeSlow(MAX_FILE_BYTES + 1)

interface Search {
  id: number
  request: SearchRequest
  ignored: PathTest
  wanted: PathTest
  pattern?: LinePattern
}

let search: Search | undefined
let tasks: Task[] = []
let hits: Hit[] = []
let kept = 0
let total = 0
let reported = 0

parentPort!.on('message', (message: ToWorker) => {
  if (search?.id !== message.search) {
    search = prepare(message)
    kept = 0
  }
  tasks = message.tasks
  for (let task = tasks.pop(); task; task = tasks.pop()) {
    if (task.files) lookInto(search, task.folder, task.files)
    else openFolder(search, task.folder)
    if (tasks.length > 1 && claimWaiting()) report({ spare: tasks.splice(0, Math.ceil(tasks.length / 2)) })
    else if (hits.length > 0 && Date.now() - reported > REPORT_EVERY_MS) report({})
  }
  report({ idle: true })
})

function prepare({ search: id, request }: ToWorker): Search {
  const inGlob = request.glob ? globMatcher(request.glob) : () => true
  const named = request.name ? nameMatcher(request.name) : () => true
  return {
    id,
    request,
    ignored: ignoreTest(request.ignoreGlobs),
    wanted: (path) => inGlob(path) && named(path),
    pattern: request.line && new LinePattern(request.line.pattern, request.line.caseSensitive),
  }
}

function openFolder({ request, ignored, wanted, pattern }: Search, folder: string): void {
  let files: string[] = []
  for (const entry of entriesOf(request.folder, folder)) {
    const path = folder + entry.name
    if (entry.isDirectory()) {
      if (!SKIPPED_BY_TOOLS.has(entry.name) && !ignored(path)) tasks.push({ folder: `${path}/` })
      continue
    }
    // Links are found by their name, never read; pipes and devices neither.
    if ((pattern && !entry.isFile()) || !wanted(path) || ignored(path)) continue
    files.push(entry.name)
    if (files.length < FILES_PER_TASK) continue
    tasks.push({ folder, files })
    files = []
  }
  if (files.length > 0) tasks.push({ folder, files })
}

function entriesOf(root: string, folder: string): Dirent[] {
  try {
    return readdirSync(`${root}/${folder}`, { withFileTypes: true })
  } catch {
    return [] // a folder that may not be read, or that went meanwhile
  }
}

function lookInto({ request, pattern }: Search, folder: string, files: string[]): void {
  for (const name of files) {
    const path = folder + name
    const room = request.limit - kept
    if (!pattern) {
      add(1, room > 0 ? [{ path }] : [])
      continue
    }
    const text = readText(`${request.folder}/${path}`)
    if (text === undefined) continue
    const { total, matches } = pattern.findIn(text, room)
    const hits = matches.map((match) => ({ path, ...match }))
    add(total, hits)
  }
}

function add(count: number, found: Hit[]): void {
  total += count
  kept += found.length
  hits.push(...found)
}

/** Nothing for a file that is too big, no text, or can't be read. */
function readText(path: string): string | undefined {
  let file: number | undefined
  try {
    file = openSync(path, 'r')
    const length = readSync(file, buffer, 0, buffer.length, null)
    if (length > MAX_FILE_BYTES || buffer.subarray(0, length).includes(0)) return undefined
    return buffer.toString('utf8', 0, length)
  } catch {
    return undefined
  } finally {
    if (file !== undefined) closeSync(file)
  }
}

function claimWaiting(): boolean {
  if (Atomics.load(waiting, 0) <= 0) return false
  if (Atomics.sub(waiting, 0, 1) > 0) return true
  Atomics.add(waiting, 0, 1)
  return false
}

function report(more: Partial<FromWorker>): void {
  parentPort!.postMessage({ hits, total, ...more } satisfies FromWorker)
  hits = []
  total = 0
  reported = Date.now()
}
