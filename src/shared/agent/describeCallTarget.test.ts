/*
 * Checks describeCallTarget against a table of call arguments, with /work/shop as the task's
 * folder.
 */
import { expect, it } from 'vitest'
import { describeCallTarget } from './describeCallTarget'

// A search names its folder only when that differs from the task's folder.
it.each([
  [{ path: '/work/shop/src/a.ts' }, 'src/a.ts'],
  [{ path: '/work/shop' }, 'shop'],
  [{ path: '/work/shop2/a.ts' }, '/work/shop2/a.ts'],
  [{ pattern: 'price', path: '/work/shop' }, 'price'],
  [{ pattern: 'price', path: '/work/shop/src' }, '"price" in src'],
  [{ command: 'ls', path: '/work/shop' }, 'ls'],
  [{ count: 1 }, ''],
])('describes a call with the arguments %j as %j', (args, object) => {
  expect(describeCallTarget(args, '/work/shop')).toBe(object)
})
