import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { withToolTimeout } from './toolTimeout'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it.each([
  ['file-read', 90],
  ['shell-exec', 600],
  ['deploy', 200],
])('gives up on %s after %i s', async (name, seconds) => {
  const settled = vi.fn<(error: Error) => void>()
  let tool: AbortSignal | undefined
  const work = (signal: AbortSignal) => {
    tool = signal
    return new Promise(() => {})
  }
  void withToolTimeout(name, new AbortController().signal, work).catch(settled)
  await vi.advanceTimersByTimeAsync(seconds * 1000 - 1)
  expect(settled).not.toHaveBeenCalled()
  expect(tool?.aborted).toBe(false)
  await vi.advanceTimersByTimeAsync(1)
  expect(settled.mock.lastCall?.[0].message).toContain(`工具 "${name}" 执行超时（${seconds}s）`)
  expect(tool?.aborted).toBe(true)
})
