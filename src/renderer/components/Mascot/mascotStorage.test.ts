/*
 * Checks that unusable stored values fall back to defaults, that positions are kept inside the
 * window and that lines do not repeat. The page and its size are set up before the modules under
 * test are loaded. Stored values are written straight to local storage, so that malformed text can
 * be tried too.
 */
import { expect, test, vi } from 'vitest'
import { createTestPage } from '../../services/testPage'

createTestPage()
vi.stubGlobal('innerWidth', 1400)
vi.stubGlobal('innerHeight', 900)
/**
 * Static imports would run before the setup above, but lines.ts already reads the window while it
 * loads.
 */
const { storedPlace, storedTip } = await import('./mascotStorage')
const { inWindow } = await import('./place')
const { pickLine } = await import('./lines')

const store = (name: string, text: string) => localStorage.setItem(`quorvel_mascot_${name}`, text)

test.each([
  ['3', 3],
  ['6 of 7', 6],
  ['7', 0],
  ['-1', 0],
  ['later', 0],
])('the stored tip "%s" is number %i', (text, index) => {
  store('tip_index', text)
  expect(storedTip()).toBe(index)
})

test.each([
  ['{"x":300,"y":200}', { x: 300, y: 200 }],
  ['{"x":"300","y":200}', undefined],
  ['{"x":3', undefined],
])('reads the stored position %s', (text, place) => {
  store('pos', text)
  expect(storedPlace()).toEqual(place)
})

test('the position stays inside the window', () => {
  // The largest x is 1400 - 80 - 8 = 1312, and the smallest y is the margin of 8.
  expect(inWindow({ x: 1390, y: -50 })).toEqual({ x: 1312, y: 8 })
  // Now 100 - 110 - 8 is negative, so the upper limit becomes the margin as well.
  vi.stubGlobal('innerHeight', 100)
  expect(inWindow({ x: 0, y: 700 })).toEqual({ x: 8, y: 8 })
})

test('never picks the same line twice in a row unless it is the only one', () => {
  const said = Array.from({ length: 50 }, () => pickLine(['汪', '嗷', '呜']))
  expect(said.filter((line, at) => line === said[at + 1])).toEqual([])
  expect([pickLine(['汪！']), pickLine(['汪！'])]).toEqual(['汪！', '汪！'])
})
