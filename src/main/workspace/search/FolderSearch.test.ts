/*
 * Runs searches through one FolderSearch over one temporary folder, and checks matching within
 * lines directly on LinePattern. The folder tests depend on their order: files written by one test
 * stay on disk, and later tests search them again. Threads are kept between tests too, unless a
 * search that was stuck has had them terminated.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import { audiences, excerptOf } from './audiences'
import { FolderSearch } from './FolderSearch'
import { LinePattern } from './LinePattern'
import { toolPattern } from './searchPattern'

const folder = mkdtempSync(join(tmpdir(), 'folder-search-'))
const search = new FolderSearch()
afterAll(() => {
  search.close()
  rmSync(folder, { recursive: true })
})

const find = (pattern: string, options = {}, limit = 10) =>
  search.search({ folder, audience: 'tools', line: toolPattern(pattern, true), limit }, options)

test('counts every match on all threads, search after search', async () => {
  for (let at = 0; at < 900; at++) {
    mkdirSync(join(folder, `${at % 30}`), { recursive: true })
    writeFileSync(join(folder, `${at % 30}`, `${at}.txt`), `file ${at}\nno match\nfile again\n`)
  }
  // Two lines of each file start with "file", so 900 files give 1800, while the hits stop at 10.
  // The repeats reuse the threads, so counts left over from the search before would show here.
  for (let repeat = 0; repeat < 20; repeat++) {
    const { total, hits, incomplete } = await find('^file')
    expect([total, hits.length, incomplete]).toEqual([1800, 10, undefined])
  }
})

test('terminates threads that are stuck on a pattern, and the next search works', async () => {
  writeFileSync(join(folder, 'slow.txt'), `${'a'.repeat(50)}!\n`)
  expect(await find('^(a+)+$', { timeoutMs: 500 })).toMatchObject({
    incomplete: expect.stringContaining('0.5 秒'),
  })
  // A stuck thread can't look at the stop flag. The search therefore rejects only after
  // STOPPING_MS more, about 500 ms in all.
  await expect(find('^(a+)+$', { signal: AbortSignal.timeout(300) })).rejects.toThrow()
  expect(await find('file 42$')).toMatchObject({ total: 1, hits: [{ path: '12/42.txt', line: 1 }] })
})

test('limits the time for generated files, and names those that were searched only in part', async () => {
  // One line of 22 × 40,000 = 880,000 characters, still under the tools' limit of 1,000,000 bytes.
  writeFileSync(join(folder, 'a-bundle.js'), 'function(a){return a};'.repeat(40_000))
  writeFileSync(join(folder, 'b.js'), 'function b() { return login }\n')
  expect(await find('function.*return.*login')).toMatchObject({
    hits: [{ path: 'b.js', line: 1 }],
    incomplete: expect.stringContaining('a-bundle.js'),
  })
  expect(await find('return a};function')).toMatchObject({
    hits: [{ path: 'a-bundle.js' }],
    incomplete: undefined,
  })
  // 6 × 200,000 = 1,200,000 bytes are over that limit, so only b.js can give the hit.
  writeFileSync(join(folder, 'c.log'), 'login\n'.repeat(200_000))
  expect(await find('return login')).toMatchObject({
    total: 1,
    incomplete: expect.stringContaining('没有搜索：c.log'),
  })
})

// In the last case the third line has 3000 characters. Its second piece, from 1000 to 3000,
// reaches the line end, so "$" must match there, but not where the first piece is cut at 2000.
test.each<[string, string, number[]]>([
  ['^b$', 'a\r\nb\r\nc', [2]],
  ['a(?!\\s*b)', 'a\nb\na b', [1]],
  ['a\\s+b', 'a\nb\na  b', [3]],
  ['[^x]+z', 'a\nxz\nyz', [3]],
  ['call(', 'call()\ncall', [1]],
  ['\\p{Script=Han}', 'a\n中', [2]],
  ['(?i)^.*B|c', 'a\nb\nc', [2, 3]],
  ['[$]b|a$', `${'a$b '.repeat(900)}\n${'ab '.repeat(900)}\n${'b'.repeat(2999)}a`, [1, 3]],
])('%s is matched against single lines', (pattern, text, lines) => {
  expect(
    new LinePattern(toolPattern(pattern, true)).findIn(text, 9, true)!.matches.map((match) => match.line),
  ).toEqual(lines)
})

test('searches a generated file of one long line quickly', () => {
  const line = `${'function(a){return a};'.repeat(40_000)}end`
  // Without a time limit, a 0 means that there is no match, not that pieces were left out.
  const matches = (pattern: string) =>
    new LinePattern(toolPattern(pattern, true), Infinity).findIn(line, 1, true)!.total
  expect(['function.*login', '.*login.*', '^return', 'a};end$', 'return.*end'].map(matches)).toEqual([
    0, 0, 0, 1, 1,
  ])
})

test('shows a match at the end of a long line', () => {
  const [match] = new LinePattern(/needle/).findIn(`${'x'.repeat(5000)}needle`, 1, true)!.matches
  // The match is at 5000, so the excerpt runs from 4950 to 5006.
  expect(match!.text.slice(...excerptOf(match!, audiences.tools))).toMatch(/needle$/)
})

test('an aborted search makes room for the next one at once', async () => {
  const controller = new AbortController()
  const first = find('^file', { signal: controller.signal })
  const second = find('file 42$')
  controller.abort()
  await expect(first).rejects.toThrow()
  expect(await second).toMatchObject({ total: 1 })
})
