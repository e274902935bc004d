/*
 * Checks the pure functions of creditRecords at their edges: missing expiry times, amounts and
 * changes of 0, and times without a zone.
 */
import { expect, it } from 'vitest'
import type { CreditGrant, CreditTransaction } from '../../services/creditsClient'
import { boughtCredits, byExpiry, formatTime, isIncome, isSpending, total, usageOf } from './creditRecords'

const DAY = 86_400_000
/**
 * Unless overridden, a grant is a bought one without expiry, with 60 of its 100 credits used.
 */
const grant = (id: string, fields: Partial<CreditGrant>): CreditGrant => ({
  id,
  amount: 100,
  remaining: 40,
  refType: 'recharge',
  reason: '',
  ...fields,
})

it('counts bought credits that have not expired, and sorts grants by expiry', () => {
  const now = 100 * DAY
  const grants = [
    grant('never', { expiresAt: null }),
    grant('in 3 days', { expiresAt: now + 3 * DAY }),
    grant('in 1 day', { expiresAt: now + DAY, refType: 'invite' }),
    grant('expired', { expiresAt: now - DAY }),
    grant('never, too', {}),
  ]
  // Both unlimited grants and the one with 3 days left count, 3 × 40 = 120. The invite has the
  // wrong type, and the last bought one has expired.
  expect(boughtCredits(grants, now)).toEqual({ count: 3, remaining: 120 })
  // Null and missing times both sort last and keep their given order.
  expect(byExpiry(grants).map(({ id }) => id)).toEqual([
    'expired',
    'in 1 day',
    'in 3 days',
    'never',
    'never, too',
  ])
  // With an amount of 0 and 5 remaining, the use of -5 is raised to 0, and no division by 0 takes
  // place.
  expect([grant('', {}), grant('', { amount: 0, remaining: 5 })].map(usageOf)).toEqual([
    { used: 60, percent: 60 },
    { used: 0, percent: 0 },
  ])
})

it('a transaction of 0 is neither income nor spending', () => {
  const transactions = [5, 0, -3, -4].map((delta) => ({ delta }) as CreditTransaction)
  // Spending is expected as the positive sum 3 + 4.
  expect([isIncome, isSpending].map((isIncluded) => total(transactions.filter(isIncluded)))).toEqual([5, 7])
  expect(transactions.filter((each) => isIncome(each) || isSpending(each))).toHaveLength(3)
})

it("reads the service's times as UTC", () => {
  // Formatted in the zone of the machine, so that the test passes in any time zone. Months count
  // from 0, so 4 is May.
  const local = new Date(Date.UTC(2026, 4, 18, 9, 30)).toLocaleString('zh-CN', { hour12: false })
  expect(formatTime('2026-05-18 09:30:00')).toBe(local)
  expect(formatTime(Date.UTC(2026, 4, 18, 9, 30))).toBe(local)
  expect(formatTime('昨天')).toBe('昨天')
})
