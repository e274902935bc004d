import { mkdtempSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { capturePage, HiddenPages } from './hiddenPages'

const pages = new HiddenPages(mkdtempSync(join(tmpdir(), 'hidden-')))
const server = createServer((request, response) => {
  if (request.url === '/slow') return // never responds
  response.setHeader('content-type', 'text/html')
  response.end('<body style="background:#123456"><script>alert("stop")</script>')
})
server.listen(0, '127.0.0.1')
const address = (path: string) => `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`
const size = { width: 320, height: 240, waitMs: 0 }

afterAll(async () => {
  await pages.close()
  server.closeAllConnections()
  server.close()
})

test('captures a page at the requested size, even if the page shows dialogs', async () => {
  const png = Buffer.from(await capturePage(pages, address('/'), size))
  expect(png.subarray(1, 4).toString()).toBe('PNG')
  expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([320, 240])
})

test('fails for an unreachable address, and stops immediately when aborted', async () => {
  await expect(capturePage(pages, 'http://127.0.0.1:1/', size)).rejects.toThrow(/ERR_/)
  const stop = new AbortController()
  const capture = capturePage(pages, address('/slow'), { ...size, signal: stop.signal })
  setTimeout(() => stop.abort(new Error('stopped')), 200)
  await expect(capture).rejects.toThrow('stopped')
})

test('rejects the requests of a page that is closed', async () => {
  const page = await pages.open(size)
  const endless = page.session.send('Runtime.evaluate', {
    expression: 'new Promise(() => {})',
    awaitPromise: true,
  })
  await Promise.all([expect(endless).rejects.toThrow('页面已关闭'), page.close()])
})
