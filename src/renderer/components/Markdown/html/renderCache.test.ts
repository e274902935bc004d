/*
 * Tests what the render cache keeps in memory and what survives a restart. `start` opens a window
 * with a given version and waits until the cache has loaded its entries. The storage is created
 * anew before each test and shared by that test's starts, as a disk would be. Writes are delayed,
 * so a test awaits `written` before it starts again.
 */
import { beforeEach, expect, it } from 'vitest'
import { createTestStorage, openTestWindow } from '../../../storage/testStorage'

const DATABASE = 'quorvel_markdown_cache'

/** Simulates another start of the program with the same profile. */
async function start(version = '1.0.0') {
  Object.assign(openTestWindow(), { hostApi: { versions: { app: version } } })
  // Imported only after the window exists, because the module may begin to read storage as it
  // loads.
  const cache = await import('./renderCache')
  await cache.loadRenders()
  return cache
}

let storage: ReturnType<typeof createTestStorage>
beforeEach(() => {
  storage = createTestStorage()
})

const written = async () => {
  // Outlasts the cache's delay of 800 ms before it writes.
  await new Promise((resolve) => setTimeout(resolve, 900))
  await storage.written()
}

it('stores the last 120 complete texts until the program’s version changes', async () => {
  const first = await start()
  first.keepRender('growing', true, 'x')
  // These are 301 texts for 300 places, so `0` is dropped. Of the rest, the last 120 are stored:
  // `181` to `300`.
  for (let at = 0; at <= 300; at++) first.keepRender(`${at}`, false, `<p>${at}</p>`)
  expect(first.cachedRender('0', false)).toBeUndefined()
  expect(first.cachedRender('1', false)).toBe('<p>1</p>')
  await written()

  const second = await start()
  expect(second.cachedRender('300', false)).toBe('<p>300</p>')
  expect(second.cachedRender('180', false)).toBeUndefined()
  expect(second.cachedRender('growing', true)).toBeUndefined()
  expect((await start('1.0.1')).cachedRender('300', false)).toBeUndefined()
})

it('stores the latest of several long texts', async () => {
  const first = await start()
  // Each entry counts 700,001 characters with its text. Two fit into the limit of 1,500,000, a
  // third doesn't.
  for (const text of ['a', 'b', 'c']) first.keepRender(text, false, text.repeat(700_000))
  await written()
  const second = await start()
  expect(['a', 'b', 'c'].filter((text) => second.cachedRender(text, false))).toEqual(['b', 'c'])
})

it('growing texts don’t displace complete ones', async () => {
  const cache = await start()
  cache.keepRender('a', false, 'a')
  for (let at = 0; at < 1000; at++) cache.keepRender(`${at}`, true, '')
  expect(cache.cachedRender('a', false)).toBe('a')
})

it('works without IndexedDB', async () => {
  storage.failures.open = true
  // `start` rejects when the database can't be opened, but the module itself must still work.
  const cache = await start().catch(() => import('./renderCache'))
  cache.keepRender('a', false, 'a')
  await written()
  expect(cache.cachedRender('a', false)).toBe('a')
  expect(storage.names()).not.toContain(DATABASE)
})
