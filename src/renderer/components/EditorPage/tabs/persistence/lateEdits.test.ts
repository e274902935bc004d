/*
 * Checks which text `withLateEdits` starts from and how many of the latest edits it applies to it.
 */
import { expect, test } from 'vitest'
import { withLateEdits, type StoredText } from './lateEdits'

const type = (at: number, text: string) => ({ at, length: 0, text })
/**
 * Applied in order, these turn `ab` into `abc`, `abcd` and `Abcd`.
 */
const latest = [type(2, 'c'), type(3, 'd'), { at: 0, length: 1, text: 'A' }]
/**
 * Two of the five edits are no longer listed, so a stored text with count 1 lacks four edits but
 * only three can be applied.
 */
const edits = { count: 5, latest }

test.each<[string, StoredText | undefined, string | undefined, string | undefined]>([
  ['the stored text lacks all edits', { text: 'ab', count: 2 }, 'saved', 'Abcd'],
  ['the stored text includes the first edit', { text: 'abc', count: 3 }, 'saved', 'Abcd'],
  ['the stored text includes all edits', { text: 'Abcd', count: 5 }, 'saved', 'Abcd'],
  ['the stored text is newer than the edits', { text: 'Abcde', count: 6 }, 'saved', 'Abcde'],
  ['no text is stored', undefined, 'ab', 'Abcd'],
  ['the file was saved before the edits', { text: 'old', count: 1 }, 'ab', 'Abcd'],
  ['the saved text is unknown', { text: 'old', count: 1 }, undefined, 'old'],
  ['no text is known', undefined, undefined, undefined],
])('%s', (_, kept, savedText, text) => expect(withLateEdits(kept, edits, savedText)).toBe(text))
