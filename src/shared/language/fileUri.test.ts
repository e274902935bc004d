/*
 * Checks that paths survive conversion to a file URI and back, and that URIs with other escaping
 * are read too.
 */
import { expect, it } from 'vitest'
import { fileUriForPath, pathFromFileUri } from './fileUri'

it.each([
  ['/home/u/我的 项目/a.ts', 'file:///home/u/我的 项目/a.ts'],
  ['/p/C# 100%20?/a.ts', 'file:///p/C%23 100%2520%3F/a.ts'],
  ['C:\\我的 代码\\a#b.ts', 'file:///C:/我的 代码/a%23b.ts'],
])('converts %s to %s and back', (path, uri) => {
  expect(fileUriForPath(path)).toBe(uri)
  expect(pathFromFileUri(uri)).toBe(path)
})

// In the last case "%.t" is no valid escape, so decoding throws and the text is kept as it is.
it.each([
  ['file:///p/%E6%88%91%20a.ts', '/p/我 a.ts'],
  ['file:///c%3A/x/a.ts', 'C:\\x\\a.ts'],
  ['file:///p/100%.ts', '/p/100%.ts'],
])('reads %s, as language servers write it', (uri, path) => expect(pathFromFileUri(uri)).toBe(path))
