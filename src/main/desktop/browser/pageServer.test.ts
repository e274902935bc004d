import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { request, type IncomingMessage } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import { PageServer } from './pageServer'

const key = 'a'.repeat(64)
const own = { host: 'quorvel.localhost', origin: 'http://quorvel.localhost' }
let server: PageServer
let giveKey = () => {}
const keyGiven = new Promise<void>((resolve) => (giveKey = resolve))

const top = mkdtempSync(join(tmpdir(), 'page-'))

beforeAll(async () => {
  const folder = join(top, 'page')
  mkdirSync(folder)
  writeFileSync(join(folder, 'index.html'), '<!doctype html>')
  writeFileSync(join(top, 'outside.txt'), 'private')
  server = new PageServer({
    pageFolder: folder,
    bridgeScript: join(folder, 'index.html'),
    isKnownKey: (given) => given === key,
    keyGiven: () => keyGiven,
    onConnect: (_, socket) => {
      socket.send('bridge')
      return true
    },
    facts: async () => ({ platform: 'test' }),
  })
  await server.listen(join(folder, 'port.json'))
})
afterAll(() => {
  server.close()
  rmSync(top, { recursive: true })
})

async function ask(path: string, host = own.host, use = 'image'): Promise<IncomingMessage> {
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    const options = { port: server.port, host: '127.0.0.1', path, headers: { host, 'sec-fetch-dest': use } }
    request(options, resolve).on('error', reject).end()
  })
  return response.resume()
}

test('the page gets its bridge script only after its key', async () => {
  const sent: string[] = []
  const load = async (path: string) => {
    const { statusCode } = await ask(path)
    sent.push(`${path} ${statusCode}`)
  }
  const script = load('/bridge.js')
  await load('/')
  giveKey()
  await script
  expect(sent).toEqual(['/ 200', '/bridge.js 200'])
})

test('an opened web page can load files beside it, but none that are hidden or outside its folder', async () => {
  const site = join(top, 'site')
  mkdirSync(site)
  for (const name of ['index.html', 'a.css', '.env', 'b.txt']) writeFileSync(join(site, name), name)
  const page = server.offerFile(join(site, 'index.html'))
  const beside = (name: string) => page.replace('index.html', name)
  expect((await ask(page)).headers['content-security-policy']).toMatch(/^sandbox (?!.*same-origin)/)
  expect((await ask(beside('a.css'))).statusCode).toBe(200)
  symlinkSync(join(site, '..'), join(site, 'up'))
  symlinkSync(join(site, '.env'), join(site, 'env.txt'))
  for (const name of ['.env', 'env.txt', '%2e%2e%2foutside.txt', 'up/outside.txt'])
    expect((await ask(beside(name))).statusCode).toBe(404)
  const text = server.offerFile(join(site, 'b.txt'))
  expect((await ask(text.replace('b.txt', 'a.css'))).statusCode).toBe(404)
})

test('only a page in the work folder can read the files beside it', async () => {
  const folder = join(top, 'downloads')
  mkdirSync(folder)
  for (const name of ['recipe.html', 'next.html', 'keys.csv', 'photo.png'])
    writeFileSync(join(folder, name), name)
  const page = join(folder, 'recipe.html')
  const statusOf = async (address: string, name: string, use: string) => {
    const { host, pathname } = new URL(address)
    return (await ask(pathname.replace('recipe.html', name), host, use)).statusCode
  }
  const statuses = (address: string) =>
    Promise.all([
      statusOf(address, 'recipe.html', 'document'),
      statusOf(address, 'photo.png', 'image'),
      ...['empty', 'serviceworker', 'worker', 'object', ''].map((use) => statusOf(address, 'keys.csv', use)),
    ])
  const closed = [200, 200, 404, 404, 404, 404, 404]
  const moved = closed.with(1, 307)
  expect(await statuses(server.offerSite(page, join(top, 'site')))).toEqual(moved)
  expect(await statuses(server.offerSite(page))).toEqual(moved)
  expect(await statuses(`http://${own.host}${server.offerFile(page)}`)).toEqual(closed)
  expect(await statuses(server.offerSite(page, folder))).toEqual(closed.map(() => 200))

  // Without a sandbox, the page could read another one in a frame or window that it opens.
  const { host } = new URL(server.offerSite(page))
  const policyOf = async (name: string) =>
    (await ask(`/${name}`, host, 'iframe')).headers['content-security-policy']
  expect(await policyOf('next.html')).toContain('sandbox allow-scripts')
  expect(await policyOf('recipe.html')).not.toContain('sandbox')

  // A page could draw a picture of its own origin on a canvas, and read that.
  const { location = '' } = (await ask('/photo.png', host)).headers
  expect(location).toBe(`http://pictures.${host}/photo.png`)
  expect(await statuses(location.replace('photo.png', 'recipe.html'))).toEqual(closed.with(0, 404))
  const opened = await ask(server.offerFile(page).replace('recipe.html', 'photo.png'))
  expect(opened.headers).not.toHaveProperty('access-control-allow-origin')
})

test('a preview page has its own host, and only the page of the program can embed it', async () => {
  writeFileSync(join(top, 'page/web-preview.html'), 'empty')
  const { host, pathname, search } = new URL(server.offerPreview(join(top, 'site/new.html')))
  const taking = await ask(pathname + search, host)
  expect(taking.statusCode).toBe(200)
  expect(taking.headers['content-security-policy']).toBe('frame-ancestors http://quorvel.localhost:*')
  expect(host).not.toContain('quorvel')
  expect((await ask(pathname)).statusCode).toBe(404)
  expect((await ask(pathname, `${'a'.repeat(32)}.localhost:${server.port}`)).statusCode).toBe(403)
})

test.each([
  ['the program’s own page', { ...own, key }, true],
  ['a wrong key', { ...own, key: 'b'.repeat(64) }, false],
  ['no key', { ...own, key: '' }, false],
  ['a page of another origin', { ...own, origin: 'http://evil.example', key }, false],
  ['a host name that was pointed at the loopback', { ...own, host: 'evil.example', key }, false],
  ['another host with its own origin', { host: 'evil.example', origin: 'http://evil.example', key }, false],
])('the bridge and %s', async (_, { host, origin, key }, isAnswered) => {
  const socket = new WebSocket(`ws://127.0.0.1:${server.port}/bridge`, key || undefined, {
    headers: { host, origin },
  })
  const answered = await new Promise((resolve) => {
    socket.once('message', () => resolve(true))
    socket.once('error', () => resolve(false))
  })
  socket.terminate()
  expect(answered).toBe(isAnswered)
})

test.each([
  ['/', own.host, {}, 200],
  ['/', '127.0.0.1', {}, 403],
  ['/../outside.txt', own.host, {}, 404],
  ['/%2e%2e%2foutside.txt', own.host, {}, 404],
  ['/%zz', own.host, {}, 400],
  ['/facts', own.host, {}, 403],
  ['/facts', own.host, { 'x-bridge-key': key }, 200],
])('a request for %s at %s with %o answers %i', async (path, host, headers, status) => {
  const answer = await new Promise((resolve, reject) => {
    const asked = request(
      { port: server.port, host: '127.0.0.1', path, headers: { host, ...headers } },
      (response) => {
        response.resume()
        resolve(response.statusCode)
      },
    )
    asked.on('error', reject).end()
  })
  expect(answer).toBe(status)
})
