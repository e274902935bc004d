/*
 * Adds up the tokens of each user, in total and for one day, and keeps the latest single records,
 * all in one JSON file. The file is read once; after that, the state in memory counts, and
 * `record` and `forget` change it and write it back as a whole. A new entry passes through
 * `completeRecord`, which cleans its values, and `addRecord`, which adds it to the user's sums.
 * `registerBillingOperations` makes this available over the bridge.
 */
import { join } from 'node:path'
import type { UsageEntry, UsageRecord } from '../../../shared/hostApi/account'
import type { Bridge } from '../../bridge/bridge'
import { readJson, writeJson } from '../../base/files/jsonFile'
import { calculateCost, countOf } from './costCalculator'

/**
 * Limits only the list of single records. The sums per user are stored separately, so they don't
 * shrink when old records are dropped.
 */
const maxRecords = 2000

interface Counts {
  promptTokens: number
  completionTokens: number
  cacheRead: number
  totalTokens: number
  requests: number
}

interface UserUsage {
  userId: string
  total: Counts
  /** The local date to which `today` applies. */
  date: string
  today: Counts
}

const noUsage: Counts = { promptTokens: 0, completionTokens: 0, cacheRead: 0, totalTokens: 0, requests: 0 }

/** Counts the tokens used by each user. */
export class TokenMeter {
  private readonly file: string
  /**
   * Holds the promise, not its result, so that calls arriving during the first read share one
   * state. With a state each, the last one to write would erase the others' changes.
   */
  private loaded: Promise<{ users: Map<string, UserUsage>; records: UsageRecord[] }> | undefined

  constructor(userDataFolder: string) {
    this.file = join(userDataFolder, 'billing-usage.json')
  }

  async record(entry: UsageEntry): Promise<UsageRecord> {
    const usage = await this.load()
    const record = completeRecord(entry)
    const { userId } = record
    // From here to the write nothing is awaited, so parallel calls can't overwrite each other's
    // sums.
    usage.users.set(userId, addRecord(usage.users.get(userId), record))
    // Drops the oldest records first: the 2001st record pushes out the first.
    usage.records = [...usage.records, record].slice(-maxRecords)
    await this.write(usage)
    return record
  }

  async forget(userId: string): Promise<void> {
    const usage = await this.load()
    usage.users.delete(userId)
    usage.records = usage.records.filter((record) => record.userId !== userId)
    await this.write(usage)
  }

  /** Returns the usage of a user today, or of all users without an id. */
  async today(userId?: string): Promise<Counts> {
    const date = localDate(Date.now())
    // Nothing resets `today` at midnight. A user last active yesterday still has yesterday's
    // counts, so the date decides whether they apply.
    return sum((await this.users(userId)).filter((user) => user.date === date).map(({ today }) => today))
  }

  async total(userId?: string): Promise<Counts> {
    return sum((await this.users(userId)).map(({ total }) => total))
  }

  private async users(userId?: string): Promise<UserUsage[]> {
    const users = [...(await this.load()).users.values()]
    // An empty id selects all users, just like a missing one.
    return userId ? users.filter((user) => user.userId === userId) : users
  }

  private write({ users, records }: Awaited<ReturnType<TokenMeter['load']>>): Promise<void> {
    return writeJson(this.file, { users: [...users.values()], records }, { indent: 0 })
  }

  private load() {
    this.loaded ??= readJson(this.file, isUsageFile).then((stored) => ({
      users: new Map(stored?.users.map((user) => [user.userId, user])),
      records: stored?.records ?? [],
    }))
    return this.loaded
  }
}

export function registerBillingOperations(bridge: Bridge, meter: TokenMeter): void {
  bridge.handle('billing', {
    recordUsage: async (entry) => ({ success: true, data: await meter.record(entry) }),
    forgetUser: (userId) => meter.forget(userId),
    usageToday: async (userId) => {
      // Leaves `requests` out of the reply; `stats` does return it, as `totalRequests`.
      const { requests: _, ...data } = await meter.today(userId)
      return { success: true, data }
    },
    stats: async (userId) => {
      const { totalTokens, requests, cacheRead } = await meter.total(userId)
      return { success: true, data: { totalTokens, totalRequests: requests, cacheReadTotal: cacheRead } }
    },
    calculateCost: ({ modelId, promptTokens, completionTokens }) => ({
      success: true,
      data: calculateCost(modelId, promptTokens, completionTokens),
    }),
  })
}

/**
 * Turns unusable counts into 0 and missing ids into empty texts. The total is calculated here and
 * leaves out cache reads: 10 prompt, 5 completion and 3 cache tokens give 15.
 */
function completeRecord(entry: UsageEntry): UsageRecord {
  const promptTokens = countOf(entry.promptTokens)
  const completionTokens = countOf(entry.completionTokens)
  return {
    modelId: String(entry.modelId ?? ''),
    promptTokens,
    completionTokens,
    cacheReadTokens: countOf(entry.cacheReadTokens),
    totalTokens: promptTokens + completionTokens,
    userId: String(entry.userId ?? ''),
    conversationId: String(entry.conversationId ?? ''),
    time: Date.now(),
  }
}

/**
 * Starts `today` again from zero when the date differs from the stored one. After 15 tokens on one
 * day and 15 on the next, `total` is 30 and `today` is 15.
 */
function addRecord(before: UserUsage | undefined, record: UsageRecord): UserUsage {
  const date = localDate(record.time)
  const { promptTokens, completionTokens, cacheReadTokens: cacheRead, totalTokens } = record
  const counts: Counts = { promptTokens, completionTokens, cacheRead, totalTokens, requests: 1 }
  return {
    userId: record.userId,
    total: sum([before?.total ?? noUsage, counts]),
    date,
    today: sum([before?.date === date ? before.today : noUsage, counts]),
  }
}

/**
 * Starts from `noUsage`, so an empty list gives zeros. Each step creates a new object, which keeps
 * that shared constant unchanged.
 */
function sum(parts: Counts[]): Counts {
  return parts.reduce(
    (total, part) => ({
      promptTokens: total.promptTokens + part.promptTokens,
      completionTokens: total.completionTokens + part.completionTokens,
      cacheRead: total.cacheRead + part.cacheRead,
      totalTokens: total.totalTokens + part.totalTokens,
      requests: total.requests + part.requests,
    }),
    noUsage,
  )
}

/**
 * Uses the computer's time zone and no leading zeros, as in 2025-1-2. That suits comparing for
 * equality, but not sorting. Stored dates have this format, so another one wouldn't match them.
 */
function localDate(time: number): string {
  const date = new Date(time)
  return `${date.getFullYear()}-${date.getMonth() + 1}-${date.getDate()}`
}

function isUsageFile(value: unknown): value is { users: UserUsage[]; records: UsageRecord[] } {
  const file = value as { users?: unknown; records?: unknown } | null
  return Array.isArray(file?.users) && Array.isArray(file.records)
}
