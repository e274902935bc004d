/*
 * Checks how conversations and recent folders merge into groups, and how elapsed times are worded
 * in the two formats.
 */
import { expect, it } from 'vitest'
import { toConversationSummary } from '../../../shared/conversation'
import { formatRelativeTime, formatWorkspaceGroupTime } from '../controls/times/relativeTime'
import { byWorkspace, withoutWorkspace } from './conversationLists'

const active = (id: string, timestamp: number, workspacePath?: string, workspaceName?: string) =>
  toConversationSummary({
    id,
    title: id,
    mode: 'chat',
    createdAt: 0,
    workspacePath,
    workspaceName,
    messages: [{ id: 'u', role: 'user', content: 'hi', timestamp }],
  })

it('groups conversations by folder, with the latest name and time', () => {
  const summaries = [
    active('a', 10, '/home/u/proj/'),
    active('loose', 99),
    active('b', 30, '/home/u/proj/'),
    active('c', 20, '/w', 'old name'),
    active('d', 5, 'C:\\work'),
  ]
  // The proj folder keeps the name taken from its path because the recent name is empty, and its
  // time is the larger of 1 and 30. The folder /w takes both name and time from the recent entry.
  const groups = byWorkspace(summaries, [
    { path: '/w', name: 'new name', time: 40 },
    { path: '/empty', name: 'empty', time: 25 },
    { path: '/home/u/proj/', name: '', time: 1 },
  ])
  expect(
    groups.map(({ name, time, conversations }) => [name, time, ...conversations.map(({ id }) => id)]),
  ).toEqual([
    ['new name', 40, 'c'],
    ['proj', 30, 'b', 'a'],
    ['empty', 25],
    ['C:\\work', 5, 'd'],
  ])
  expect(withoutWorkspace(summaries).map(({ id }) => id)).toEqual(['loose'])
})

it('formats how long ago a time was', () => {
  const now = new Date(2026, 5, 20, 12).getTime()
  // Seconds before now; -5 lies in the future and still counts as just now.
  const seconds = [-5, 59, 90, 2 * 3600, 26 * 3600, 8 * 86_400]
  expect(seconds.map((ago) => formatRelativeTime(now - ago * 1000, now))).toEqual([
    '刚刚',
    '刚刚',
    '1分钟前',
    '2小时前',
    '1天前',
    '6月12日',
  ])
  // Skips the two times under a minute. Eight days stay a number of days here, where
  // formatRelativeTime gives the date.
  expect(seconds.slice(2).map((ago) => formatWorkspaceGroupTime(now - ago * 1000, now))).toEqual([
    '1 分钟前',
    '2 小时前',
    '1 天前',
    '8 天前',
  ])
})
