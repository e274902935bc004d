/*
 * Checks the grouping of conversations by day and the preview text of a summary. Both tests build
 * summaries from messages; createdAt is 0, so the groups can only follow the message timestamps.
 */
import { expect, it } from 'vitest'
import { toConversationSummary } from '../../../shared/conversation'
import { groupByDay } from './conversationGroups'

it('groups conversations by the day they were last active on, newest first', () => {
  // Months count from 0, so 5 is June: at(12, 0, 0) is midnight at the start of 12 June.
  const at = (...time: [number, number, number]) => new Date(2025, 5, ...time).getTime()
  const active = (id: string, timestamp: number) =>
    toConversationSummary({
      id,
      title: id,
      mode: 'chat',
      createdAt: 0,
      messages: [{ id: 'u', role: 'user', content: 'hi', timestamp }],
    })
  // With 18 June as today, the seven days start on 12 June at 00:00: "week" lies exactly on that
  // limit, "old" one minute before it.
  const groups = groupByDay(
    [
      active('week', at(12, 0, 0)),
      active('old', at(11, 23, 59)),
      active('yesterday', at(17, 23, 59)),
      active('today', at(18, 0, 0)),
      active('latest', at(18, 8, 0)),
    ],
    new Date(at(18, 9, 0)),
  )
  expect(groups.map(({ label, conversations }) => [label, ...conversations.map(({ id }) => id)])).toEqual([
    ['今天', 'latest', 'today'],
    ['昨天', 'yesterday'],
    ['最近 7 天', 'week'],
    ['更早', 'old'],
  ])
})

it('previews the last message that says something', () => {
  const preview = (...contents: [role: 'user' | 'system', content: string][]) =>
    toConversationSummary({
      id: 'a',
      title: 'a',
      mode: 'chat',
      createdAt: 0,
      messages: contents.map(([role, content]) => ({ id: 'm', role, content, timestamp: 0 })),
    }).preview
  // System messages and blank ones are passed over, and the line break becomes a space.
  expect(preview(['user', 'one\ntwo'], ['system', 'hidden'], ['user', ' \n '])).toBe('one two')
  expect(preview(['system', 'hidden'])).toBe('(无内容)')
  expect(preview(['user', 'x'.repeat(100)])).toBe(`${'x'.repeat(80)}…`)
})
