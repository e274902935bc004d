import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { StoredRecord } from '../../../shared/hostApi/database'
import { isRecord } from '../../../shared/record'
import { ignoreAbsent, isAbsent } from '../../base/files/fileEntry'
import { readJson, writeJson } from '../../base/files/jsonFile'

/** Where the records of one collection lie. Callers take turns: it has one writer at a time. */
export interface RecordFiles {
  /** In stored order. */
  all(): Promise<StoredRecord[]>
  find(id: string): Promise<StoredRecord | undefined>
  put(record: StoredRecord): Promise<void>
  remove(id: string): Promise<boolean>
}

/** All records in one array. */
export class RecordArray implements RecordFiles {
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

/** A file for each record: for large ones that are often rewritten. */
export class RecordFolder implements RecordFiles {
  constructor(private readonly folder: string) {}

  async all(): Promise<StoredRecord[]> {
    const names =
      (await readdir(this.folder).catch(ignoreAbsent))?.filter((name) => name.endsWith('.json')) ?? []
    const records: StoredRecord[] = []
    for (let from = 0; from < names.length; from += 16) {
      const some = names.slice(from, from + 16).map((name) => readJson(join(this.folder, name), isStored))
      records.push(...(await Promise.all(some)).filter((record) => record !== undefined))
    }
    return records.toSorted((a, b) => time(a.createdAt) - time(b.createdAt))
  }

  find(id: string): Promise<StoredRecord | undefined> {
    return readJson(this.fileOf(id), isStored)
  }

  put(record: StoredRecord): Promise<void> {
    return writeJson(this.fileOf(record.id), record, { indent: 0 })
  }

  async remove(id: string): Promise<boolean> {
    return rm(this.fileOf(id)).then(
      () => true,
      (error: unknown) => {
        if (isAbsent(error)) return false
        throw error
      },
    )
  }

  private fileOf(id: string): string {
    return join(this.folder, `${fileNameOf(id)}.json`)
  }
}

/** Two ids never share a file, also where file names don't tell capitals from small letters. */
function fileNameOf(id: string): string {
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
