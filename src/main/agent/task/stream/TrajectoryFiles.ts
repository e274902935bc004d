/*
 * Records task events as JSON lines, one file per task, and lists, loads, deletes and prunes these
 * files. An event is masked and limited in length before it is appended; reading parses the lines
 * again and skips those that aren't valid JSON. Most file errors are absorbed, so a missing folder
 * or file reads as empty. The only state in memory is a cache of line counts, which file sizes
 * keep valid.
 */
import { createReadStream } from 'node:fs'
import { open, readdir, readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { AgentEvent } from '../../../../shared/agent/events'
import type { TrajectorySummary } from '../../../../shared/agent/records'
import { maskKeys } from '../../../base/program/maskSecrets'
import { shortenTexts } from '../../../base/text/shortenTexts'
import { appendPrivately } from '../appendPrivately'

/**
 * Limits the length of a stored event and is also the size of the window in which `firstTimestamp`
 * searches.
 */
const maxEventLength = 131_072
const defaultFileLimit = 200

/** Stores the events of each task in a JSONL file that only the current user can read. */
export class TrajectoryFiles {
  /** The cached line count of each file, valid while its size is unchanged. */
  private readonly counts = new Map<string, { size: number; lines: number }>()

  constructor(private readonly folder: string) {}

  /**
   * Writes synchronously, so that everything the user has seen is still there after a crash. Text pieces arrive
   * batched.
   */
  append(event: AgentEvent): void {
    const line = eventLine(event)
    // An event that is too long even after shortening is left out of the recording.
    if (line === undefined) return
    try {
      appendPrivately(this.fileOf(event.taskId), line)
    } catch (error) {
      console.warn('[Trajectory] 写入轨迹失败:', error)
    }
  }

  /** Returns all recordings, the newest first. */
  async list(): Promise<TrajectorySummary[]> {
    const summaries = await Promise.all((await this.files()).map((name) => this.summarise(name)))
    return summaries.filter((summary) => summary !== undefined).toSorted((a, b) => b.startedAt - a.startedAt)
  }

  async load(taskId: string): Promise<AgentEvent[]> {
    const text = await readFile(this.fileOf(taskId), 'utf8').catch(() => '')
    return text.split('\n').flatMap((line) => parseEvent(line) ?? [])
  }

  async delete(taskId: string): Promise<boolean> {
    return rm(this.fileOf(taskId)).then(
      () => true,
      () => false,
    )
  }

  /** Deletes the oldest files if there are more than the configured number. */
  async prune(): Promise<void> {
    const wanted = Number(process.env.QUORVEL_TRAJECTORY_KEEP ?? defaultFileLimit)
    // Falls back to 200 for anything but a positive whole number: "50" keeps 50 files, while "0",
    // "-5", "2.5" and "abc" keep 200.
    const kept = Number.isInteger(wanted) && wanted > 0 ? wanted : defaultFileLimit
    const names = await this.files()
    if (names.length <= kept) return
    // Age goes by the last write here, not by the start as in `list`, so a long task that is still
    // writing counts as new. A file whose time can't be read gets 0 and is among the first to go.
    const times = await Promise.all(
      names.map(async (name) => {
        const path = join(this.folder, name)
        return { path, time: (await stat(path).catch(() => undefined))?.mtimeMs ?? 0 }
      }),
    )
    // With 203 files and a limit of 200, the newest take the indexes 0 to 199 and the last three
    // are deleted.
    const oldest = times.toSorted((a, b) => b.time - a.time).slice(kept)
    await Promise.allSettled(oldest.map(({ path }) => rm(path, { force: true })))
  }

  private async files(): Promise<string[]> {
    const names = await readdir(this.folder).catch(() => [])
    return names.filter((name) => name.endsWith('.jsonl'))
  }

  private async summarise(name: string): Promise<TrajectorySummary | undefined> {
    const path = join(this.folder, name)
    try {
      const { size, mtimeMs } = await stat(path)
      // The id is taken from the file name, so characters that `fileOf` replaced remain
      // underscores. Without a timestamp near the beginning of the file, the last write stands in
      // for the start.
      return {
        taskId: name.slice(0, -'.jsonl'.length),
        startedAt: (await firstTimestamp(path)) ?? mtimeMs,
        updatedAt: mtimeMs,
        eventCount: await this.countLines(path, size),
        sizeBytes: size,
      }
    } catch {
      return undefined // deleted meanwhile
    }
  }

  private async countLines(path: string, size: number): Promise<number> {
    const known = this.counts.get(path)
    // Appending makes a file grow, so an equal size means that the count still holds and the file
    // needn't be read again.
    if (known?.size === size) return known.lines
    let lines = 0
    // Counts the byte 10, the line feed. In UTF-8 it is never part of a longer character, so
    // chunks can be searched without decoding, wherever they are split.
    for await (const chunk of createReadStream(path) as AsyncIterable<Buffer>)
      for (let at = chunk.indexOf(10); at >= 0; at = chunk.indexOf(10, at + 1)) lines++
    this.counts.set(path, { size, lines })
    return lines
  }

  private fileOf(taskId: string): string {
    // Path separators become underscores, so that an id can't lead out of the folder: "../a:1"
    // gives ".._a_1.jsonl".
    return join(this.folder, `${taskId.replace(/[^\w.-]/g, '_')}.jsonl`)
  }
}

function eventLine(event: AgentEvent): string | undefined {
  const whole = maskKeys(JSON.stringify(event))
  if (whole.length <= maxEventLength) return `${whole}\n`
  // Starts again from the unmasked event, so the shortened text has to be masked as well.
  const cut = maskKeys(JSON.stringify({ ...event, data: shortenTexts(event.data, 16_000) }))
  return cut.length <= maxEventLength ? `${cut}\n` : undefined
}

function parseEvent(line: string): AgentEvent | undefined {
  try {
    return line ? (JSON.parse(line) as AgentEvent) : undefined
  } catch {
    return undefined // cut off by a crash
  }
}

/** Returns the time of the first event that has one. */
async function firstTimestamp(path: string): Promise<number | undefined> {
  const file = await open(path)
  try {
    // Reads only the beginning, since recordings can be large. A line cut off by the end of the
    // window fails to parse and is skipped.
    const { buffer, bytesRead } = await file.read(Buffer.alloc(maxEventLength), 0, maxEventLength, 0)
    for (const line of buffer.toString('utf8', 0, bytesRead).split('\n')) {
      const event = parseEvent(line)
      const time = event && 'timestamp' in event.data ? event.data.timestamp : undefined
      if (typeof time === 'number') return time
    }
    return undefined
  } finally {
    await file.close()
  }
}
