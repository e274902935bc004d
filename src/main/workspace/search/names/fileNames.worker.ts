import { setTimeout as wait } from 'node:timers/promises'
import { parentPort } from 'node:worker_threads'
import { bestNames, type NamedFile } from './bestNames'
import { isGenerated, NEVER_KEPT } from '../../folders/skippedFolders'
import { FolderFiles } from './FolderFiles'

/** Then the first files of a large folder are shown, although others are still to come. */
const LONGEST_WAIT_MS = 300

export interface Question {
  id: number
  folder: string
  query: string
  withHidden: boolean
}

export interface Answer {
  id: number
  files: NamedFile[]
  isReading: boolean
}

const folders = new Map<string, FolderFiles>()

parentPort!.on('message', (question: Question) => void answer(question))

async function answer({ id, folder, query, withHidden }: Question): Promise<void> {
  const reach = { withHidden, named: skippedFoldersIn(query) }
  const key = JSON.stringify([folder, reach])
  const known = folders.get(key)
  const files = known ?? new FolderFiles(folder, reach)
  folders.set(key, files)
  files.refresh()
  if (!known) await Promise.race([files.reading, wait(LONGEST_WAIT_MS)])
  const found: Answer = { id, files: bestNames(files.paths, query), isReading: Boolean(files.reading) }
  parentPort!.postMessage(found)
}

/** A folder that is otherwise passed by is looked into once the query goes on behind its name. */
const skippedFoldersIn = (query: string): string[] =>
  query
    .split(/[\\/]/)
    .slice(0, -1)
    .filter((name) => isGenerated(name) || NEVER_KEPT.has(name))
