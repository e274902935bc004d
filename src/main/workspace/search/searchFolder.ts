/*
 * Searches a folder tree line by line with blocking calls and yields the hits of one file at a
 * time, so a caller can pass them on before the rest is read. Files are listed lazily, those of a
 * folder before those in its subfolders. The walk ends once all files together have given 500
 * hits.
 */
import { readFileSync, readdirSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { SearchHit, SearchOptions } from '../../../shared/hostApi/workspace'
import { isShown } from '../folders/skippedFolders'
import { fileFilter, searchPattern } from './searchPattern'

const mostHits = 500
const largestFile = 512_000
const longestLine = 200

/** Searches the files of a folder and answers the hits of each. Runs in a worker: it blocks. */
export function* searchFolder(root: string, options: SearchOptions): Generator<SearchHit[]> {
  const pattern = searchPattern(options)
  if (!pattern) return
  const isWanted = fileFilter(options)
  let room = mostHits
  for (const { path, inRoot } of filesBelow(root)) {
    if (!isWanted(inRoot)) continue
    const text = readText(path)
    // A regular expression can't be tested on the whole text: without the `m` flag, `^b$` matches
    // the second line of `a\nb` but not the text.
    if (!options.useRegex && text.search(pattern) < 0) continue // spares splitting most files
    const hits = searchText(text, pattern, path, room)
    // After 400 hits in one file, the next can add at most 100, so `room` ends at exactly 0.
    room -= hits.length
    yield hits
    if (room === 0) return
  }
}

function* filesBelow(folder: string, inRoot = ''): Generator<{ path: string; inRoot: string }> {
  const folders: string[] = []
  for (const entry of entriesOf(folder)) {
    if (!isShown(entry.name)) continue
    // A link to a folder isn't a directory here. It is yielded like a file, and `readText` gives
    // an empty text for it, so links can't cause endless loops.
    if (entry.isDirectory()) folders.push(entry.name)
    else yield { path: join(folder, entry.name), inRoot: inRoot + entry.name }
  }
  for (const name of folders) yield* filesBelow(join(folder, name), `${inRoot}${name}/`)
}

function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch {
    return [] // not readable, or gone meanwhile
  }
}

/** Empty for what can't be read, is too large or holds no text. */
function readText(path: string): string {
  try {
    const found = statSync(path)
    // The size is checked before reading, so that a huge file is never loaded.
    const text = found.isFile() && found.size <= largestFile ? readFileSync(path, 'utf8') : ''
    return text.includes('\0') ? '' : text
  } catch {
    return ''
  }
}

function searchText(text: string, pattern: RegExp, path: string, room: number): SearchHit[] {
  const hits: SearchHit[] = []
  const lines = text.split('\n')
  for (let index = 0; index < lines.length && hits.length < room; index++) {
    const line = lines[index]?.replace(/\r$/, '') ?? ''
    // With the flag `g` or `y`, `exec` would otherwise start where the match in an earlier line
    // ended.
    pattern.lastIndex = 0
    const match = pattern.exec(line)
    if (!match) continue
    const content = line.trim().slice(0, longestLine)
    hits.push({ path, name: basename(path), line: index + 1, content, matchLength: match[0].length })
  }
  return hits
}
