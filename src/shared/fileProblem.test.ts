/*
 * Checks that an EPERM error mentions possible use by another program for a Windows path, but not
 * for a POSIX one.
 */
import { expect, it } from 'vitest'
import { fileProblem } from './fileProblem'

it.each([
  ['C:\\店\\图片', '没有权限，或正被其他程序使用：C:\\店\\图片'],
  ['/shop/pictures', '没有权限：/shop/pictures'],
])('says that a file at %s may be in use if the system can’t tell', (path, text) => {
  const error = Object.assign(new Error('operation not permitted'), {
    code: 'EPERM',
    syscall: 'rename',
    path,
  })
  expect(fileProblem(error)).toBe(text)
})
