import { setTimeout as wait } from 'node:timers/promises'
import { answerRequests } from '../../../base/processes/RequestWorker'
import { bestNames, type NamedFile } from './bestNames'
import { isGenerated, PACKAGES_AND_CACHES } from '../../folders/skippedFolders'
import { FolderFiles } from './FolderFiles'

/** After this time, the files found so far are returned while the rest of a large folder is still being read. */
const LONGEST_WAIT_MS = 300

export interface NameQuery {
  folder: string
  query: string
  withHidden: boolean
}

export interface NameQueryResult {
  files: NamedFile[]
  isReading: boolean
}

const folders = new Map<string, FolderFiles>()

answerRequests(async ({ folder, query, withHidden }: NameQuery): Promise<NameQueryResult> => {
  const scope = { withHidden, named: skippedFoldersIn(query) }
  const key = JSON.stringify([folder, scope])
  const known = folders.get(key)
  const files = known ?? new FolderFiles(folder, scope)
  folders.set(key, files)
  files.refresh()
  if (!known) await Promise.race([files.reading, wait(LONGEST_WAIT_MS)])
  return { files: bestNames(files.paths, query), isReading: Boolean(files.reading) }
})

/** Returns folders that are usually skipped but named in the query, as in "build/web". They are searched too. */
const skippedFoldersIn = (query: string): string[] =>
  query
    .split(/[\\/]/)
    .slice(0, -1)
    .filter((name) => isGenerated(name) || PACKAGES_AND_CACHES.has(name))
