/*
 * Tests the search for file names with a real worker and real files in a temporary folder. All
 * tests share that folder and one `FileNames`, and later tests query files that earlier ones
 * wrote, so their order matters: the last test finds the `Brandnew.ts` of the first. Each result
 * is flattened to one text of path and matched indexes, which lets a test compare whole lists.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, test, vi } from 'vitest'
import { FileNames } from './FileNames'

const folder = mkdtempSync(join(tmpdir(), 'file-names-'))
const names = new FileNames()
afterAll(() => {
  names.close()
  rmSync(folder, { recursive: true })
})

const write = (name: string) => {
  mkdirSync(dirname(join(folder, name)), { recursive: true })
  writeFileSync(join(folder, name), '')
}
const find = async (query: string, withHidden?: boolean) =>
  (await names.find(folder, query, withHidden)).files.map(({ name, path, place, positions }) => {
    expect(path).toBe(join(folder, place))
    return `${place.slice(0, -name.length)}${name}:${positions.join()}`
  })

test('finds files by name, then by path, also deep in a folder, and new files soon after', async () => {
  const deep = 'src/main/java/com/example/shop/order/'
  for (const name of ['Order.java', 'OrderItem.java', 'Recorder.java', 'Cart.java']) write(deep + name)
  for (const name of ['b.md', 'a.md', '.env', 'node_modules/order.js', '.cache/order']) write(name)
  // Neither link may show up in a list: one leads back to the folder itself, the other points to
  // itself and can't be resolved.
  symlinkSync(folder, join(folder, 'loop'))
  symlinkSync('circle', join(folder, 'circle'))
  expect(await find('')).toEqual([
    ...['Cart', 'Order', 'OrderItem', 'Recorder'].map((name) => `${deep}${name}.java:`),
    '.env:',
    'a.md:',
    'b.md:',
  ])
  // `Cart.java` matches only through the folder `order/` in its path, so it comes last and has no
  // positions.
  expect(await find('order')).toEqual([
    `${deep}Order.java:0,1,2,3,4`,
    `${deep}OrderItem.java:0,1,2,3,4`,
    `${deep}Recorder.java:3,4,5,6,7`,
    `${deep}Cart.java:`,
  ])
  expect(await find('shop/cart')).toEqual([`${deep}Cart.java:`])
  // A known list is refreshed in the background while queries get the former one, so the new file
  // appears only after some tries.
  write('Brandnew.ts')
  await vi.waitFor(async () => expect(await find('brandnew')).toHaveLength(1), 5000)
})

test('finds build results if hidden files are shown or the query names their folder', async () => {
  write('build/webpack.config.js')
  expect(await find('webpack')).toEqual([])
  expect(await find('webpack', true)).toEqual(['build/webpack.config.js:0,1,2,3,4,5,6'])
  expect(await find('build/webpack')).toEqual(['build/webpack.config.js:'])
  expect(await find('node_modules/order')).toEqual(['node_modules/order.js:'])
  expect((await find('', true)).at(-1)).toBe('node_modules/order.js:')
})

test('closing rejects open queries, and the next query starts a new worker', async () => {
  // Not awaited, so that the query is still open when the worker closes.
  const asked = names.find(folder, 'cart')
  names.close()
  await expect(asked).rejects.toThrow('已停止')
  expect(await find('brandnew')).toHaveLength(1)
})
