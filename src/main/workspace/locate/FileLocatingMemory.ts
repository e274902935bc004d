import { statSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import { isRecord } from '../../../shared/record'
import { isNamedInside } from '../../base/files/paths'
import { StoredList } from '../../base/files/storedList'
import { agentMemoryFile } from '../../base/program/appFolders'

interface FileLocatingEntry {
  query: string
  resolved: string
  /** The path relative to the workspace, so that a copy of the project finds its own file. */
  rel?: string
  mtimeMs: number
  /** An ISO time. */
  lastUsedAt: string
  workspacePath?: string
}

const mostEntries = 500

/** Common source folders: of a path with one of them, only the part from there on is remembered. */
const LOCATE_ANCHOR_DIRS = [
  'src',
  'app',
  'components',
  'pages',
  'lib',
  'views',
  'public',
  'server',
  'renderer',
  'main',
]

/** Remembers where files were found that a model had requested with a wrong path. */
export class FileLocatingMemory {
  private stored?: StoredList<FileLocatingEntry>

  constructor(private readonly file?: string) {}

  async record(query: string, resolved: string, workspacePath?: string): Promise<void> {
    const mtimeMs = modifiedAt(resolved)
    const wanted = normalizeQuery(query, workspacePath)
    if (mtimeMs === undefined || !wanted) return
    const isInside = workspacePath !== undefined && isNamedInside(workspacePath, resolved)
    const entry = {
      query: wanted,
      resolved,
      ...(isInside && { rel: relative(workspacePath, resolved) }),
      mtimeMs,
      lastUsedAt: new Date().toISOString(),
      ...(workspacePath && { workspacePath }),
    }
    const isOther = (known: FileLocatingEntry) =>
      known.query !== wanted || (known.workspacePath ?? '') !== (workspacePath ?? '')
    await this.list.change((entries) => [entry, ...entries.filter(isOther)].slice(0, mostEntries))
  }

  /** Returns the path found earlier; undefined if the file has changed since or no longer exists. */
  async lookup(query: string, workspacePath?: string): Promise<string | undefined> {
    const wanted = normalizeQuery(query, workspacePath)
    const known = (await this.list.all()).filter((entry) => entry.query === wanted)
    const entry = known.find((entry) => entry.workspacePath === workspacePath) ?? known[0]
    if (!wanted || !entry || modifiedAt(entry.resolved) !== entry.mtimeMs) return undefined
    const path = workspacePath && entry.rel ? join(workspacePath, entry.rel) : entry.resolved
    return modifiedAt(path) === undefined ? undefined : path
  }

  // Created at first use, because the file's place depends on the home folder.
  private get list(): StoredList<FileLocatingEntry> {
    const file = this.file ?? agentMemoryFile('file-locating.json')
    return (this.stored ??= new StoredList(file, isEntry))
  }
}

export const fileLocatingMemory = new FileLocatingMemory()

/**
 * Returns the part of a wrong path by which it is remembered. Inside the workspace that is the whole relative path,
 * because other packages may have files of the same name.
 */
export function normalizeQuery(query: string, workspacePath?: string): string {
  if (workspacePath && isNamedInside(workspacePath, query))
    return relative(workspacePath, query).split(sep).join('/')
  const parts = query.split(/[\\/]+/).filter(Boolean)
  const anchor = Math.max(...LOCATE_ANCHOR_DIRS.map((name) => parts.slice(0, -1).indexOf(name)))
  if (anchor >= 0) return parts.slice(anchor).join('/')
  return parts.slice(-3).join('/')
}

function modifiedAt(path: string): number | undefined {
  const found = statSync(path, { throwIfNoEntry: false })
  return found?.isFile() ? found.mtimeMs : undefined
}

function isEntry(value: unknown): value is FileLocatingEntry {
  return (
    isRecord(value) &&
    typeof value.query === 'string' &&
    typeof value.resolved === 'string' &&
    typeof value.mtimeMs === 'number'
  )
}
