/*
 * Checks how a team's budget adds up reported usage and when it changes its mode.
 */
import { expect, test } from 'vitest'
import { DEFAULT_BUDGET_LIMIT, TokenBudget } from './TokenBudget'

test('what all roles have used is counted against one limit', () => {
  const budget = new TokenBudget()
  budget.record({ tokenUsage: { total: 0, estimated: true } })
  expect(budget.usage).toEqual({ prompt: 0, completion: 0, total: 0 })
  budget.record({ tokenUsage: { total: 100, prompt: 130, cacheHitRate: 0.5 } })
  // The completion becomes 50 - 20 = 30, not the reported 7, as whatever isn't prompt counts as
  // answer. The record before adds none, because its prompt of 130 exceeds its total of 100.
  budget.record({ tokenUsage: { total: 50, prompt: 20, completion: 7, cacheHitRate: 0.2, cacheRead: 8 } })
  expect(budget.usage).toEqual({
    prompt: 150,
    completion: 30,
    total: 150,
    cacheRead: 8,
    cacheHitRate: 0.5,
    lastPrompt: 20,
  })
})

// Economy begins at exactly 80 % (480,000 of 600,000); a limit of 0 means unlimited.
test.each([
  [DEFAULT_BUDGET_LIMIT, 479_999, 'normal'],
  [DEFAULT_BUDGET_LIMIT, 480_000, 'economy'],
  [DEFAULT_BUDGET_LIMIT, 600_000, 'readonly'],
  [0, 600_000, 'normal'],
])('of %i tokens %i are used: %s', (limit, total, mode) => {
  const budget = new TokenBudget(limit)
  budget.record({ tokenUsage: { total } })
  expect(budget.mode).toBe(mode)
})
