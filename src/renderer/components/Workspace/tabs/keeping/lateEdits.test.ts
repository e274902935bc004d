/*
 * Applies the same three edits to differing kept and saved texts, either of which may be absent.
 */
import { expect, test } from 'vitest'
import { withLateEdits, type KeptText } from './lateEdits'

const type = (at: number, text: string) => ({ at, length: 0, text })
const latest = [type(2, 'c'), type(3, 'd'), { at: 0, length: 1, text: 'A' }]
/**
 * Two of the five edits are not listed, so a text kept at a count below 2 can't be caught up.
 */
const edits = { count: 5, latest }

// Count 3 lacks 5 - 3 = 2 edits, so 'abc' gets only 'd' and 'A'; count 1 lacks four, so all three
// go onto the saved text.
test.each<[string, KeptText | undefined, string | undefined, string | undefined]>([
  ['all are missing', { text: 'ab', count: 2 }, 'saved', 'Abcd'],
  ['the text has the first of them', { text: 'abc', count: 3 }, 'saved', 'Abcd'],
  ['the text has them all', { text: 'Abcd', count: 5 }, 'saved', 'Abcd'],
  ['the text is newer', { text: 'Abcde', count: 6 }, 'saved', 'Abcde'],
  ['no text was kept yet', undefined, 'ab', 'Abcd'],
  ['the text was saved before them', { text: 'old', count: 1 }, 'ab', 'Abcd'],
  ['what they were made to is gone', { text: 'old', count: 1 }, undefined, 'old'],
  ['nothing is known', undefined, undefined, undefined],
])('%s', (_, kept, savedText, text) => expect(withLateEdits(kept, edits, savedText)).toBe(text))
