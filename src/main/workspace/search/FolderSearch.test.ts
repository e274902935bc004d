import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { FolderSearch } from './FolderSearch'
import { LinePattern } from './linePattern'

const folder = mkdtempSync(join(tmpdir(), 'folder-search-'))
const search = new FolderSearch()
afterAll(() => {
  search.close()
  rmSync(folder, { recursive: true })
})

const find = (pattern: string, options = {}, limit = 10) =>
  search.search({ folder, ignoreGlobs: [], line: { pattern, caseSensitive: true }, limit }, options)

test('counts every match on all threads, search after search', async () => {
  for (let at = 0; at < 900; at++) {
    mkdirSync(join(folder, `${at % 30}`), { recursive: true })
    writeFileSync(join(folder, `${at % 30}`, `${at}.txt`), `file ${at}\nno match\nfile again\n`)
  }
  for (let repeat = 0; repeat < 20; repeat++) {
    const { total, hits, complete } = await find('^file')
    expect([total, hits.length, complete]).toEqual([1800, 10, true])
  }
})

test('a pattern that takes for ever ends with its threads, and the next search works', async () => {
  writeFileSync(join(folder, 'slow.txt'), `${'a'.repeat(50)}!\n`)
  expect(await find('^(a+)+$', { timeoutMs: 500 })).toMatchObject({ complete: false })
  await expect(find('^(a+)+$', { signal: AbortSignal.timeout(300) })).rejects.toThrow()
  expect(await find('file 42$')).toMatchObject({ total: 1, hits: [{ path: '12/42.txt', line: 1 }] })
})

test.each<[string, string, number[]]>([
  ['^b$', 'a\r\nb\r\nc', [2]],
  ['a(?!\\s*b)', 'a\nb\na b', [1]],
  ['a\\s+b', 'a\nb\na  b', [3]],
  ['[^x]+z', 'a\nxz\nyz', [3]],
  ['call(', 'call()\ncall', [1]],
  ['\\p{Script=Han}', 'a\n中', [2]],
  ['(?i)^.*B|c', 'a\nb\nc', [2, 3]],
])('%s is held against single lines', (pattern, text, lines) => {
  expect(new LinePattern(pattern, true).findIn(text, 9).matches.map((match) => match.line)).toEqual(lines)
})

test('a generated file of one long line is searched at once', () => {
  const line = `${'function(a){return a};'.repeat(40_000)}end`
  const matches = (pattern: string) => new LinePattern(pattern, true).findIn(line, 1).total
  expect(['function.*login', '.*login.*', '^return', 'a};end$', 'return.*end'].map(matches)).toEqual([
    0, 0, 0, 1, 1,
  ])
})

test('a match far out in a long line is shown', () => {
  const [match] = new LinePattern('needle', true).findIn(`${'x'.repeat(5000)}needle`, 1).matches
  expect(match!.text).toMatch(/needle$/)
})
