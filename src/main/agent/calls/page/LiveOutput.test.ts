/*
 * Feeds a flood of coloured lines through the class under fake timers, then checks how often it
 * shows something and what the shown text keeps.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { LiveOutput } from './LiveOutput'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('shows only the last lines of a command’s output, a few times per second', () => {
  const shown: string[] = []
  const output = new LiveOutput((lines) => shown.push(lines))
  for (let second = 0; second < 2; second++) {
    for (let line = 0; line < 50_000; line++)
      output.add(`\u001b[32m${second}-${line}\u001b[0m ${'x'.repeat(40)}\n`)
    vi.advanceTimersByTime(1000)
  }
  output.add('10%\r55%\r')
  output.add('100%\r\n')
  output.flush()
  output.flush()
  // One showing for each second's burst and one for the first flush; the second flush finds no
  // pending timer and shows nothing.
  expect(shown).toHaveLength(3)
  expect(shown[1]?.split('\n').at(-1)).toBe(`1-49999 ${'x'.repeat(40)}`)
  expect(shown[1]?.startsWith('…\n')).toBe(true)
  expect(shown[2]?.split('\n').at(-1)).toBe('100%')
  expect(Math.max(...shown.map(({ length }) => length))).toBeLessThanOrEqual(4000)
})
