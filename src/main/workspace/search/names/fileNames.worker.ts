import { setTimeout as wait } from 'node:timers/promises'
import { parentPort } from 'node:worker_threads'
import { bestNames, type NamedFile } from './bestNames'
import { FolderFiles } from './FolderFiles'

/** Then the first files of a large folder are shown, although others are still to come. */
const LONGEST_WAIT_MS = 300

export interface Question {
  id: number
  folder: string
  query: string
}

export interface Answer {
  id: number
  files: NamedFile[]
  isReading: boolean
}

const folders = new Map<string, FolderFiles>()

parentPort!.on('message', async ({ id, folder, query }: Question) => {
  const known = folders.get(folder)
  const files = known ?? new FolderFiles(folder)
  folders.set(folder, files)
  files.refresh()
  if (!known) await Promise.race([files.reading, wait(LONGEST_WAIT_MS)])
  const answer: Answer = { id, files: bestNames(files.paths, query), isReading: Boolean(files.reading) }
  parentPort!.postMessage(answer)
})
