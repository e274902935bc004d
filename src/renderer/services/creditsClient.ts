import { parseRecord } from '../../shared/record'
import type { Unsubscribe } from '../../shared/result'
import { onPageEvent, sendPageEvent, type CachedBalance } from '../pageEvents'
import { watchEvents } from './watchEvents'
import { API_ENDPOINTS, authorizedFetch, isServicePrivate } from './serverApi'
import { readData } from './cloudReply'

const BALANCE = 'quorvel_credits_balance'
const DEFAULT_CREDITS_PER_1K_TOKENS = 0.005

interface BalanceReply {
  balance?: number
  config?: CachedBalance['config']
  refreshedAt?: number
}

export interface CreditTransaction {
  id: string
  /** Positive for income, negative for spending. */
  delta: number
  ref_type: string
  reason: string
  task_id?: string
  created_at: string | number
}

/** Credits that were granted together and expire together. */
export interface CreditGrant {
  id: string
  amount: number
  remaining: number
  expiresAt?: number | null
  refType: string
  reason: string
}

interface InviteInfo {
  code: string
  config?: { INVITE_REWARD?: number; NEW_USER_BONUS?: number }
  invitedCount: number
}

export interface CreditPack {
  id: string
  credits: number
  bonus: number
  /** The price in hundredths of a yuan. */
  priceFen: number
  tag?: string
}

export interface CreditOrder {
  orderId: string
  providerLabel: string
  /** The URL of the QR code's image. */
  qrCode?: string
  redirectUrl?: string
}

let cached: CachedBalance | null = null

export function getCachedBalance(): CachedBalance | null {
  cached ??= storedBalance()
  return cached
}

export function clearCachedBalance(): void {
  cached = null
  localStorage.removeItem(BALANCE)
}

export function onBalanceChanged(callback: (balance: CachedBalance) => void): Unsubscribe {
  return onPageEvent('credits:balance-changed', callback)
}

export async function fetchBalance(): Promise<BalanceReply> {
  const data = (await get<BalanceReply | null>(API_ENDPOINTS.credits.balance)) ?? {}
  if (Number.isFinite(data.balance)) {
    const config = data.config ?? getCachedBalance()?.config
    cached = { balance: Number(data.balance), config, at: Date.now() }
    store(cached)
    sendPageEvent('credits:balance-changed', cached)
  }
  return data
}

/**
 * Returns whether the user has credits for a model call. If the balance can't be read, the call is allowed.
 */
export async function ensureCredits(): Promise<boolean> {
  if (isServicePrivate) return true // a private service charges nothing
  const { balance } = await fetchBalance().catch((): BalanceReply => ({}))
  if (typeof balance !== 'number' || balance > 0) return true
  sendPageEvent('credits:insufficient')
  return false
}

/** Returns 0 if the service charges nothing. */
export function getCreditsPer1kTokens(): number {
  if (isServicePrivate) return 0
  const rate = getCachedBalance()?.config?.CREDITS_PER_1K_TOKENS
  return typeof rate === 'number' && rate >= 0 ? rate : DEFAULT_CREDITS_PER_1K_TOKENS
}

export function tokensToCredits(tokens: number): number {
  if (!(tokens > 0)) return 0
  const credits = (tokens / 1000) * getCreditsPer1kTokens()
  // `toFixed` corrects rounding errors: 0.145 * 100 is slightly less than 14.5.
  return Math.round(Number((credits * 100).toFixed(6))) / 100
}

export const fetchTransactions = (limit = 50) =>
  get<{ transactions: CreditTransaction[] }>(`${API_ENDPOINTS.credits.transactions}?limit=${limit}`)

export const fetchGrants = () => get<{ grants: CreditGrant[] }>(API_ENDPOINTS.credits.grants)

export const fetchInviteInfo = () => get<InviteInfo>(API_ENDPOINTS.credits.invite)

export async function fetchCreditPacks(): Promise<CreditPack[]> {
  const data = await get<{ packs?: CreditPack[] } | null>(API_ENDPOINTS.credits.packs)
  return data?.packs ?? []
}

export async function createCreditOrder(packId: string, provider: string): Promise<CreditOrder> {
  const response = await authorizedFetch(API_ENDPOINTS.payment.creditsCreate, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ packId, provider }),
  })
  return readData(response)
}

/** Calls `onPaid` when the service reports that the order has been paid. */
export const watchPaymentStatus = (orderId: string, onPaid: (payment: { status?: string }) => void) =>
  watchEvents(API_ENDPOINTS.payment.stream(orderId), 'paid', onPaid)

/** Formats hundredths of a yuan as yuan, with decimals only if needed. */
export const formatCents = (cents: number) => (cents / 100).toFixed(cents % 100 === 0 ? 0 : 2)

const get = async <Data>(url: string): Promise<Data> => readData<Data>(await authorizedFetch(url))

function storedBalance(): CachedBalance | null {
  const stored = parseRecord(localStorage.getItem(BALANCE)) as CachedBalance | undefined
  return stored && Number.isFinite(stored.balance) ? stored : null
}

function store(balance: CachedBalance): void {
  try {
    localStorage.setItem(BALANCE, JSON.stringify(balance))
  } catch {
    // if storage is full, the balance just isn't shown at the next start
  }
}
