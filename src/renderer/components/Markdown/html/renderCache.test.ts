import { beforeEach, expect, it } from 'vitest'
import { createTestStorage, openTestWindow } from '../../../storage/testStorage'

const DATABASE = 'quorvel_markdown_cache'

/** Simulates another start of the program with the same profile. */
async function start(version = '1.0.0') {
  Object.assign(openTestWindow(), { hostApi: { versions: { app: version } } })
  const cache = await import('./renderCache')
  await cache.loadRenders()
  return cache
}

let storage: ReturnType<typeof createTestStorage>
beforeEach(() => {
  storage = createTestStorage()
})

const written = async () => {
  await new Promise((resolve) => setTimeout(resolve, 900))
  await storage.written()
}

it('stores the last 120 complete texts until the program’s version changes', async () => {
  const first = await start()
  first.keepRender('s|m0|growing', 'x')
  for (let at = 0; at <= 300; at++) first.keepRender(`f|m0|${at}`, `<p>${at}</p>`)
  expect(first.cachedRender('f|m0|0')).toBeUndefined()
  expect(first.cachedRender('f|m0|1')).toBe('<p>1</p>')
  await written()

  const second = await start()
  expect(second.cachedRender('f|m0|300')).toBe('<p>300</p>')
  expect(second.cachedRender('f|m0|180')).toBeUndefined()
  expect(second.cachedRender('s|m0|growing')).toBeUndefined()
  expect((await start('1.0.1')).cachedRender('f|m0|300')).toBeUndefined()
})

it('growing texts don’t displace complete ones', async () => {
  const cache = await start()
  cache.keepRender('f|m0|a', 'a')
  for (let at = 0; at < 1000; at++) cache.keepRender(`s|m0|${at}`, '')
  expect(cache.cachedRender('f|m0|a')).toBe('a')
})

it('works without IndexedDB', async () => {
  storage.failures.open = true
  const cache = await start().catch(() => import('./renderCache'))
  cache.keepRender('f|m0|a', 'a')
  await written()
  expect(cache.cachedRender('f|m0|a')).toBe('a')
  expect(storage.names()).not.toContain(DATABASE)
})
