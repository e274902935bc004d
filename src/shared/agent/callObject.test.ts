/*
 * Checks callObject with the fixed task folder /work/shop. The shop2 path shares only the folder's
 * leading characters, so it must stay whole.
 */
import { expect, it } from 'vitest'
import { callObject } from './callObject'

it.each([
  [{ path: '/work/shop/src/a.ts' }, 'src/a.ts'],
  [{ path: '/work/shop' }, 'shop'],
  [{ path: '/work/shop2/a.ts' }, '/work/shop2/a.ts'],
  [{ pattern: 'price', path: '/work/shop' }, 'price'],
  [{ pattern: 'price', path: '/work/shop/src' }, '"price" in src'],
  [{ command: 'ls', path: '/work/shop' }, 'ls'],
  [{ count: 1 }, ''],
])('%j is about %j', (args, object) => {
  expect(callObject(args, '/work/shop')).toBe(object)
})
