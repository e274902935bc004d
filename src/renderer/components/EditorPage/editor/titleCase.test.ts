/*
 * Covers apostrophes, accented capitals and digits or Chinese characters beside Latin words.
 */
import { expect, it } from 'vitest'
import { titleCase } from './titleCase'

it.each([
  ["hello WORLD o'neil", "Hello World O'Neil"],
  ['élan vital', 'Élan Vital'],
  ['第2章 two', '第2章 Two'],
])('%s becomes %s', (text, title) => expect(titleCase(text)).toBe(title))
