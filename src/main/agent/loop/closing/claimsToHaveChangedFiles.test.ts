/*
 * Checks that an answer claims a change only if one sentence holds both deed and file, without an
 * offer.
 */
import { expect, it } from 'vitest'
import { claimsToHaveChangedFiles } from './claimsToHaveChangedFiles'

// The Node.js row contains a deed, 已将…改为, but that name is excluded as a file.
it.each([
  ['已经把第二行改成「贰」了，文件已保存。', true],
  ['index.html 写好了，打开就能看。', true],
  ["I've updated src/app.ts as you asked.", true],
  ['诗写好了，如果需要，我可以保存成文件。', false],
  ['Node.js 已将事件循环改为多个阶段。', false],
  ['这个文件里有三行，第二行是「二」。', false],
  ['请把下面的内容保存到 a.txt：\n一\n二', false],
])('%s', (answer, claims) => {
  expect(claimsToHaveChangedFiles(answer)).toBe(claims)
})
