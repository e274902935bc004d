import type { CreditGrant, CreditTransaction } from '../../services/creditsClient'

const CREDIT_TX_KINDS = new Map([
  ['usage', '消耗'],
  ['invite', '邀请奖励'],
  ['register', '注册赠送'],
  ['signup', '注册赠送'],
  ['migrate', '历史迁移'],
  ['manual', '手动发放'],
  ['recharge', '充值'],
  ['order', '充值'],
  ['refund', '退还'],
])

export const kindLabel = (kind?: string): string => (kind ? (CREDIT_TX_KINDS.get(kind) ?? kind) : '积分变动')

/** Returns the bought credits that have not expired. */
export function boughtCredits(grants: CreditGrant[], now: number): { count: number; remaining: number } {
  const bought = grants.filter(
    ({ refType, expiresAt }) => refType === 'recharge' && (!expiresAt || expiresAt > now),
  )
  return { count: bought.length, remaining: sum(bought.map(({ remaining }) => remaining)) }
}

/** Sorts by expiry time, the earliest first. */
export const byExpiry = (grants: CreditGrant[]): CreditGrant[] =>
  grants.toSorted((a, b) => (a.expiresAt || Infinity) - (b.expiresAt || Infinity) || 0)

export function usageOf({ amount, remaining }: CreditGrant): { used: number; percent: number } {
  const used = Math.max(0, amount - remaining)
  return { used, percent: amount > 0 ? Math.round((used / amount) * 100) : 0 }
}

export const isIncome = ({ delta }: CreditTransaction) => delta > 0
export const isSpending = ({ delta }: CreditTransaction) => delta < 0

export const total = (transactions: CreditTransaction[]): number =>
  Math.abs(sum(transactions.map(({ delta }) => delta)))

const sum = (numbers: number[]) => numbers.reduce((all, each) => all + each, 0)

/** Formats a time as "2026-05-18 09:30:00" in local time. */
export const formatExpiry = (time?: number | null): string =>
  typeof time === 'number' && Number.isFinite(time) ? new Date(time).toLocaleString('sv-SE') : '—'

/**
 * Formats a time of the service, which sends UTC without
 * a time zone. Unreadable values are returned unchanged.
 */
export function formatTime(time: number | string): string {
  const date = new Date(typeof time === 'number' ? time : `${time.replace(' ', 'T')}Z`)
  return Number.isNaN(date.getTime()) ? String(time) : date.toLocaleString('zh-CN', { hour12: false })
}
