import { readdir, rm, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { StoredRecord } from '../../../shared/hostApi/database'
import { isRecord } from '../../../shared/record'
import { ignoreMissing, isMissing } from '../../base/files/fileEntry'
import { readJson, writeJson } from '../../base/files/jsonFile'
import { readListEnd } from './readListEnd'

const FILES_AT_ONCE = 16

type Notes<Summary> = Partial<Record<string, { size: number; mtimeMs: number; short: Summary }>>

/** The files that store the records of a collection. Callers must ensure that each file has one writer at a time. */
export interface RecordFiles {
  readonly isOneFile: boolean
  /** Returns all records in stored order. */
  all(): Promise<StoredRecord[]>
  find(id: string): Promise<StoredRecord | undefined>
  put(record: StoredRecord): Promise<void>
  remove(id: string): Promise<boolean>
}

/** Stores all records of a collection in one array. */
export class RecordArray implements RecordFiles {
  readonly isOneFile = true

  constructor(private readonly file: string) {}

  async all(): Promise<StoredRecord[]> {
    return (await readJson(this.file, isStoredList)) ?? []
  }

  async find(id: string): Promise<StoredRecord | undefined> {
    return (await this.all()).find((record) => record.id === id)
  }

  async put(record: StoredRecord): Promise<void> {
    const records = await this.all()
    const place = records.findIndex(({ id }) => id === record.id)
    await writeJson(this.file, records.toSpliced(place < 0 ? records.length : place, 1, record))
  }

  async remove(id: string): Promise<boolean> {
    const records = await this.all()
    const rest = records.filter((record) => record.id !== id)
    if (rest.length === records.length) return false
    await writeJson(this.file, rest)
    return true
  }
}

/** Stores each record in its own file, for large records that change often. */
export class RecordFolder implements RecordFiles {
  readonly isOneFile = false

  constructor(
    private readonly folder: string,
    private readonly nameOf = fileNameOf,
  ) {}

  async all(): Promise<StoredRecord[]> {
    const records = await this.eachFile((path) => readJson(path, isStored))
    return records.toSorted((a, b) => time(a.createdAt) - time(b.createdAt))
  }

  /**
   * Returns a summary of every record. The summaries are cached in `noteFile`, so that the next start only reads
   * records that have changed since.
   */
  async summaries<Short>(
    noteFile: string,
    shorten: (record: StoredRecord) => Short | undefined,
  ): Promise<Short[]> {
    const known = ((await readJson(noteFile, isRecord)) ?? {}) as Notes<Short>
    const notes: Notes<Short> = {}
    let isChanged = false
    const all = await this.eachFile(async (path) => {
      const { size, mtimeMs } = await stat(path)
      const name = basename(path)
      const same = known[name]?.size === size && known[name].mtimeMs === mtimeMs
      const record = same ? undefined : await readJson(path, isStored)
      const short = same ? known[name]?.short : record && shorten(record)
      if (short === undefined) return undefined
      isChanged ||= !same
      notes[name] = { size, mtimeMs, short }
      return short
    })
    const isAnyGone = Object.keys(known).some((name) => !(name in notes))
    if (isChanged || isAnyGone) await writeJson(noteFile, notes, { indent: 0 }).catch(() => {}) // only a cache
    return all
  }

  /** Removes the summaries of deleted records from the cache. */
  async removeSummaries(noteFile: string, ids: string[]): Promise<void> {
    const gone = new Set(ids.map((id) => basename(this.fileOf(id))))
    const notes = Object.entries((await readJson(noteFile, isRecord)) ?? {})
    const left = notes.filter(([name]) => !gone.has(name))
    if (left.length < notes.length) await writeJson(noteFile, Object.fromEntries(left), { indent: 0 })
  }

  find(id: string): Promise<StoredRecord | undefined> {
    return readJson(this.fileOf(id), isStored)
  }

  /** Returns a record without the earlier entries of its one long list, as far as `isEnough` allows. */
  async findEnd(
    id: string,
    list: string,
    isEnough: (record: StoredRecord) => boolean,
  ): Promise<StoredRecord | undefined> {
    const isFound = (value: unknown): value is StoredRecord => isStored(value) && isEnough(value)
    const end = await readListEnd(this.fileOf(id), list, isFound).catch(() => undefined)
    return end ?? this.find(id)
  }

  put(record: StoredRecord): Promise<void> {
    return writeJson(this.fileOf(record.id), record, { indent: 0, mode: 0o600 })
  }

  async remove(id: string): Promise<boolean> {
    return rm(this.fileOf(id)).then(
      () => true,
      (error: unknown) => {
        if (isMissing(error)) return false
        throw error
      },
    )
  }

  /** Calls `read` for each file, and returns the results that are not undefined. */
  async eachFile<Found>(read: (path: string) => Promise<Found | undefined>): Promise<Found[]> {
    const names = ((await readdir(this.folder).catch(ignoreMissing)) ?? []).filter((name) =>
      name.endsWith('.json'),
    )
    const found: Found[] = []
    for (let from = 0; from < names.length; from += FILES_AT_ONCE) {
      const some = names.slice(from, from + FILES_AT_ONCE).map((name) => read(join(this.folder, name)))
      found.push(...(await Promise.all(some)).filter((one) => one !== undefined))
    }
    return found
  }

  private fileOf(id: string): string {
    return join(this.folder, `${this.nameOf(id)}.json`)
  }
}

/** Returns a unique file name for an id, even on disks that ignore case. */
export function fileNameOf(id: string): string {
  return id.replace(/[^a-z0-9_-]/gu, (character) =>
    Array.from(Buffer.from(character), (byte) => `%${byte.toString(16).padStart(2, '0')}`).join(''),
  )
}

function time(value: unknown): number {
  const milliseconds = typeof value === 'number' ? value : Date.parse(String(value))
  return Number.isNaN(milliseconds) ? 0 : milliseconds
}

function isStored(value: unknown): value is StoredRecord {
  return isRecord(value) && typeof value.id === 'string'
}

function isStoredList(value: unknown): value is StoredRecord[] {
  return Array.isArray(value) && value.every(isStored)
}
