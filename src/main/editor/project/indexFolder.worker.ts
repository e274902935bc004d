/*
 * Runs in a worker thread: it walks the folder passed as worker data, indexes the source files and
 * posts their entries to the parent in batches. The full list of paths is gathered before the
 * first file is read.
 */
import { extname, join } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import { entriesIn } from '../../base/files/fileEntry'
import { LEFT_OUT_OF_INDEX } from '../../workspace/folders/skippedFolders'
import { indexFile } from './indexFile'

const FILES_AT_ONCE = 100

const EXTENSIONS = new Set(
  `.ts .tsx .js .jsx .json .py .go .rs .java .cpp .c .h .hpp .rb .php .swift .kt .cs .css .scss .less .html .vue
   .svelte .md .yaml .yml .toml .sh .bash .zsh .lua .sql .graphql`.split(/\s+/),
)

/** Returns the source files below a folder, in the order of the folder's entries. Links are not followed. */
function* sourcesIn(folder: string): Generator<string> {
  for (const entry of entriesIn(folder)) {
    if (LEFT_OUT_OF_INDEX.has(entry.name)) continue
    const path = join(folder, entry.name)
    if (entry.isDirectory()) yield* sourcesIn(path)
    else if (entry.isFile() && EXTENSIONS.has(extname(entry.name).toLowerCase())) yield path
  }
}

const paths = [...sourcesIn(workerData as string)]
// A batch is finished before the next begins, which bounds how many files are open at once: 250
// paths are read as 100, 100 and 50.
for (let from = 0; from < paths.length; from += FILES_AT_ONCE) {
  const files = await Promise.all(paths.slice(from, from + FILES_AT_ONCE).map(indexFile))
  parentPort!.postMessage(files.filter((file) => file !== undefined))
}
