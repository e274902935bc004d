/*
 * Tests that `BrowserExtension.load` tries again, using a fake browser whose first worker never
 * answers and whose second one does.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { BrowserExtension } from './browserExtension'
import type { BrowserPipe } from './browserPipe'

test('loads the extension again if its worker does not respond', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'extension-'))
  const listeners = new Set<(event: unknown) => void>()
  const workers = [vi.fn(() => new Promise(() => {})), vi.fn(async () => ({}))]
  const browser = {
    on: (_event: string, listener: (event: unknown) => void) => listeners.add(listener),
    // Announces the worker as soon as the extension is loaded, which is what each attempt waits
    // for.
    send: async () => {
      const targetInfo = {
        type: 'service_worker',
        url: 'chrome-extension://a/quorvelShell.js',
        targetId: '1',
      }
      for (const listener of listeners) listener({ targetInfo })
    },
    attach: vi.fn(async () => ({ send: workers[browser.attach.mock.calls.length - 1], on: vi.fn() })),
  }
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const loading = BrowserExtension.load(browser as unknown as BrowserPipe, folder)
  // Each pass advances the fake clock by a second, until the first attempt times out.
  // `setImmediate` stays real and gives the file writes time to finish.
  while (workers[1]!.mock.calls.length === 0) {
    await vi.advanceTimersByTimeAsync(1000)
    await new Promise(setImmediate)
  }
  vi.useRealTimers()
  await (await loading).openWindow('about:blank')
  // The first attempt hung at its first command, and `openWindow` used the second worker.
  expect(workers[0]).toHaveBeenCalledOnce()
  rmSync(folder, { recursive: true })
})
