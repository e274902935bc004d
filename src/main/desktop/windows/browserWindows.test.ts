/*
 * Checks that the address of a window is announced if the browser starts but never opens a page. A
 * shell script that just sleeps takes the place of the browser, and fake timers make the long wait
 * for it short.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { Bridge } from '../../bridge/bridge'
import { BrowserWindows } from './browserWindows'

const folder = mkdtempSync(join(tmpdir(), 'windows-'))

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true, force: true })
})

test.skipIf(process.platform === 'win32')(
  'announces an address if the browser opens no window, as on a display that does not respond',
  async () => {
    const program = join(folder, 'browser')
    writeFileSync(program, '#!/bin/sh\nexec sleep 600', { mode: 0o755 })
    vi.stubEnv('QUORVEL_BROWSER', program)
    vi.stubEnv('DISPLAY', ':55')
    vi.spyOn(console, 'error').mockImplementation(() => {}) // says that the browser is slow
    const announceAddress = vi.fn()
    const windows = new BrowserWindows({
      userDataFolder: folder,
      pageFolder: folder,
      bridgeScript: '',
      bridge: new Bridge(),
      appVersion: '1',
      cloudService: async () => ({ isExternal: false }),
      announceAddress,
    })
    await windows.prepare()

    // Just these two are faked, and only after the preparation; setImmediate stays real for the
    // loop below.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    void windows.openWindow({
      kind: 'main',
      url: '/',
      width: 900,
      height: 700,
      minWidth: 900,
      minHeight: 700,
    })
    while (announceAddress.mock.calls.length === 0) {
      await vi.advanceTimersByTimeAsync(1000)
      // Files and processes don't follow the fake clock, so each second of it also gives the event
      // loop a real turn.
      await new Promise(setImmediate)
    }
    expect(announceAddress).toHaveBeenCalledWith(
      expect.stringMatching(/^http:.*#[0-9a-f]{64}$/),
      expect.stringContaining(program),
    )
    await windows.close()
  },
)
