/*
 * Declares the asynchronous calls for accounts and for token usage. Logins and registrations take
 * the same `Credentials` and answer with a `UserSession`. For usage, a caller passes a
 * `UsageEntry`, and the completed `UsageRecord` is both the result of `recordUsage` and the
 * payload of `onRecorded`.
 */
import type { OperationResult, Subscribe } from '../result'

export interface UserSession {
  userId: string
  username: string
  type: 'local' | 'saas'
  createdAt: number
  expiresAt: number
}

export interface Credentials {
  username: string
  password: string
}

/** Accounts kept on this machine. */
export interface AccountApi {
  loginLocal(credentials: Credentials): Promise<OperationResult<UserSession>>
  registerLocal(credentials: Credentials): Promise<OperationResult<UserSession>>
  loginSaaS(credentials: Credentials): Promise<OperationResult<UserSession>>
  logout(): Promise<OperationResult>
  /**
   * Not an `OperationResult` like the calls above: `data` can be null in a regular answer, so
   * callers must check it before reading the user.
   */
  session(): Promise<{ success: boolean; data: UserSession | null; isLoggedIn: boolean }>
}

export interface UsageEntry {
  modelId: string
  promptTokens: number
  completionTokens: number
  cacheReadTokens?: number
  userId: string
  conversationId?: string
}

/**
 * `Required` makes `cacheReadTokens` and `conversationId` mandatory, so code that builds a record
 * must supply both even when the entry lacks them.
 */
export interface UsageRecord extends Required<UsageEntry> {
  totalTokens: number
  time: number
}

export interface BillingApi {
  usageToday(userId?: string): Promise<
    OperationResult<{
      promptTokens: number
      completionTokens: number
      cacheRead: number
      totalTokens: number
    }>
  >
  stats(
    userId?: string,
  ): Promise<OperationResult<{ totalTokens: number; totalRequests: number; cacheReadTotal: number }>>
  calculateCost(usage: {
    modelId: string
    promptTokens: number
    completionTokens: number
  }): Promise<OperationResult<{ cost: number; currency: string }>>
  recordUsage(usage: UsageEntry): Promise<OperationResult<UsageRecord>>
  /** Sent to one page after the main process has recorded the usage of an ended task. */
  onRecorded: Subscribe<[UsageRecord]>
  /** Deletes the usage records of a user whose account was deleted. */
  forgetUser(userId: string): Promise<void>
}
