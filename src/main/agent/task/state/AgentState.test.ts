/*
 * Checks `mergeState` with a table of cases, because fields follow different rules: some are
 * appended, some summed, and the rest replaced.
 */
import { expect, test } from 'vitest'
import { type AgentState, emptyState, mergeState, type StateUpdate } from './AgentState'

const step = { description: '写页面', status: 'pending' as const }
const said = (content: string) => ({ role: 'assistant' as const, content })

/**
 * Each row holds a name, the fields before, the update and the fields after. In the last row
 * `prompt` becomes 10 + 5 = 15 and `cacheRead` 4 + 1 = 5, while `lastPrompt` stays 10 because the
 * update has none.
 */
const merges: [string, Partial<AgentState>, StateUpdate, Partial<AgentState>][] = [
  [
    'messages are appended',
    { messages: [said('a')] },
    { messages: [said('b')] },
    { messages: [said('a'), said('b')] },
  ],
  [
    'a compacted conversation replaces the old one',
    { messages: [said('a'), said('b')] },
    { compacted: [said('ab')], messages: [said('c')] },
    { messages: [said('ab'), said('c')] },
  ],
  ['an empty plan keeps the old one', { plan: [step] }, { plan: [] }, { plan: [step] }],
  [
    'other lists are replaced, also by an empty one',
    { allowedPaths: ['/a'] },
    { allowedPaths: [] },
    { allowedPaths: [] },
  ],
  [
    'undefined changes nothing',
    { goal: 'x', messages: [said('a')] },
    { goal: undefined, messages: undefined },
    { goal: 'x', messages: [said('a')] },
  ],
  [
    'token counts are summed, and an estimated count stays marked as such',
    { tokenUsage: { prompt: 10, completion: 1, total: 11, lastPrompt: 10, estimated: true, cacheRead: 4 } },
    { tokenUsage: { prompt: 5, completion: 2, total: 7, cacheRead: 1, cacheHitRate: 0.5 } },
    {
      tokenUsage: {
        prompt: 15,
        completion: 3,
        total: 18,
        lastPrompt: 10,
        estimated: true,
        cacheRead: 5,
        cacheHitRate: 0.5,
      },
    },
  ],
]

test.each(merges)('%s', (_name, before, update, after) => {
  // Both sides are laid over a fresh empty state, so a row names only the fields it is about, and
  // a change to any other field still fails the test.
  expect(mergeState({ ...emptyState(), ...before }, update)).toEqual({ ...emptyState(), ...after })
})
