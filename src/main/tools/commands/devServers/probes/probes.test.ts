/*
 * Tests the probes with fixed output texts, small project folders and a real local HTTP server.
 * The folders are created below one temporary folder, which is removed after the last test. The
 * server answers from a table of paths, so the module check and the project check make real
 * requests to it.
 */
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { findBrokenModule } from './findBrokenModule'
import { getAppSelfDevPorts } from './ownPorts'
import { readConfiguredPort } from './readConfiguredPort'
import { exitReason, extractServerUrl, findBuildError, summarizeServerLog } from './serverOutput'
import { verifyPortBelongsToProject } from './verifyPortBelongsToProject'

const top = mkdtempSync(join(tmpdir(), 'reading-'))
afterAll(() => rmSync(top, { recursive: true }))

/**
 * Each name can be used only once, because `mkdirSync` throws if the folder exists.
 */
function folderWith(name: string, files: Record<string, string>): string {
  mkdirSync(join(top, name))
  for (const [file, text] of Object.entries(files)) writeFileSync(join(top, name, file), text)
  return join(top, name)
}

it.each([
  [
    'Port 5173 is in use, trying another one...\n  ➜  Local:   http://localhost:5174/',
    'http://localhost:5174/',
  ],
  ['API at http://localhost:9000\n  ➜  Local:   http://localhost:5174/', 'http://localhost:5174/'],
  ['Network: http://0.0.0.0:3000', 'http://localhost:3000'],
  ['Serving HTTP on :: port 8000 (http://[::]:8000/) ...', 'http://localhost:8000/'],
  ['Available on:\n  http://127.0.0.1:8080', 'http://127.0.0.1:8080'],
  ['Open http://localhost:3000.', 'http://localhost:3000'],
  ['listening on port 8080', 'http://localhost:8080'],
  ['Local: http://localhost:4123/\nport 4123', undefined],
  ['PORT 8080', undefined],
  ['import 3 modules', undefined],
  ['port 99999', undefined],
  ['http://localhost.example.com:3000', undefined],
])('finds the address in %j', (output, address) => {
  // 4123 is passed as a port to ignore, so neither the URL nor the `port 4123` line of that case
  // gives an address. 99999 is above the highest port, 65535.
  expect(extractServerUrl(output, [4123])).toBe(address)
})

it('summarizes the output and finds the line with a build error', () => {
  const output = 'transforming (312) src/App.tsx\nready in 300 ms\n3 warnings\nFailed to compile.\nTS2304 x'
  expect(summarizeServerLog(output)).toBe('ready in 300 ms\n  3 warnings\n  Failed to compile.')
  expect(findBuildError(output)).toBe('Failed to compile.')
  expect(findBuildError('3 warnings\nerror TS2304 x')).toBeUndefined()
  expect(exitReason('a\nError:  no   database\n at x', 1)).toBe(
    'Dev server 过早退出 (exitCode=1): no database',
  )
})

// The first case sets three ports: the one inside `server` wins over the outer 1111 and over 9000
// in `.env`.
it.each([
  [{ 'vite.config.ts': 'x = { port: 1111, server: { port: 3100 } }', '.env': 'PORT=9000' }, 3100],
  [{ 'package.json': '{"scripts":{"dev":"next dev --port=3200"}}', '.env': 'PORT=9000' }, 3200],
  [{ '.env': 'A=1\nPORT = 9000' }, 9000],
  [{}, undefined],
])('reads the port that %o sets', (files, port) => {
  // The expected port is part of the folder name, so two rows with the same result would collide.
  expect(readConfiguredPort(folderWith(`port-${port}`, files))).toBe(port)
})

it('returns the ports of the program itself', () => {
  // `top` itself holds no package.json, only folders, so the default port is returned.
  expect(getAppSelfDevPorts(top)).toEqual([4123])
  const root = folderWith('own', {
    'package.json': '{"scripts":{"dev":"x --port 4200","b":"open localhost:4201"}}',
  })
  expect(getAppSelfDevPorts(root)).toEqual([4200, 4201])
})

it('distinguishes a broken page from one that mentions errors, and finds the project of a page', async () => {
  // The keys have no query, although the pages ask for `/main.js?t=1` and `/App.js?t=1`. The check
  // removes the query first; otherwise `/App.js` would get 404 instead of its 500, and the `/deep`
  // case would find no error.
  const pages: Record<string, [number, string]> = {
    '/': [200, '<title>Shop</title><script type="module" src="/main.js?t=1"></script>'],
    '/main.js': [200, "throw new Error('Cannot find module: SyntaxError')"],
    '/codes': [200, '<h1>500 Internal Server Error</h1><pre>[vite] SyntaxError: Unexpected token</pre>'],
    '/broken': [200, '<link rel="stylesheet" href="/missing.css">'],
    '/missing.css': [500, 'no such file'],
    '/deep': [200, '<script src="/start.js" type="module"></script>'],
    '/start.js': [200, 'import App from "/App.js?t=1"; import "/start.js"'],
    '/App.js': [500, ''],
  }
  const server = createServer((request, response) => {
    const [status, text] = pages[request.url ?? ''] ?? [404, '']
    response.writeHead(status).end(text)
  })
  // Port 0 lets the system choose a free port, which `address()` can tell only once the server is
  // listening.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  const errorOf = (path: string) => findBrokenModule(`http://localhost:${port}${path}`)
  expect(await errorOf('/')).toBeUndefined()
  // The error text is in a page with status 200 that loads no modules, so there is nothing to
  // report.
  expect(await errorOf('/codes')).toBeUndefined()
  expect(await errorOf('/broken')).toBe(
    `GET http://localhost:${port}/missing.css 回答 HTTP 500：no such file`,
  )
  // The error is two steps away: the page loads `/start.js`, which imports `/App.js`. `/start.js`
  // also imports itself, but the set of paths keeps it from being requested again.
  expect(await errorOf('/deep')).toContain('/App.js')

  // The page at `/` has the title "Shop", so the same port is expected to match `shop`, to
  // contradict `bank` and to settle nothing for `app`.
  const named = (name: string) => folderWith(name, { 'package.json': JSON.stringify({ name }) })
  expect(await verifyPortBelongsToProject(port, named('shop'))).toBe('yes')
  expect(await verifyPortBelongsToProject(port, named('bank'))).toBe('no')
  expect(await verifyPortBelongsToProject(port, named('app'))).toBe('unknown')
  server.close()
})
