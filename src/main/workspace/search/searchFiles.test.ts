/*
 * Tests searching and replacing on real files, in a new temporary folder for each test. One
 * `FolderSearch` serves all searches and is closed after the last test, while each replacement
 * starts its own worker. Several tests run both with the same options, to check that a replacement
 * changes just the lines that a search shows. Tables of cases cover patterns, globs and hidden
 * files.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { afterAll, afterEach, beforeEach, expect, it } from 'vitest'
import { FolderSearch } from './FolderSearch'
import { replaceAllFiles, replaceInFile } from './replaceInFiles'
import { ReplacedTexts } from './ReplacedTexts'
import { searchFiles } from './searchFiles'

const search = new FolderSearch()
let root: string
beforeEach(() => (root = mkdtempSync(join(tmpdir(), 'search-'))))
afterEach(() => rmSync(root, { recursive: true, force: true }))
afterAll(() => search.close())

/**
 * Texts are written as UTF-8 and byte arrays as they are, which allows for files in other
 * encodings.
 */
function write(files: Record<string, string | Uint8Array>): void {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true })
    writeFileSync(join(root, name), content)
  }
}

const read = (name: string) => readFileSync(join(root, name), 'utf8')

it('finds one hit per line, in the files that the tree shows', async () => {
  // Only the first three files may give hits. The others are in a folder of packages, hidden,
  // binary because of the NUL character, or too large with 5 + 512,000 bytes.
  write({
    'a.ts': 'one Price price\r\n  two\r\nthe PRICE  ',
    'deep/1/2/3/4/5.ts': 'price',
    'src/main/java/com/example/shop/Cart.java': 'price',
    'node_modules/x.ts': 'price',
    '.env': 'price',
    'picture.bin': 'price\0',
    'large.txt': `price${' '.repeat(512_000)}`,
  })
  // Following this link would search the same files again without end.
  symlinkSync(root, join(root, 'loop'))
  const { hits, incomplete } = await searchFiles(search, root, { query: 'price' })
  const hit = (name: string, rest: object) => ({ path: join(root, name), name: basename(name), ...rest })
  const found = { line: 1, column: 1, content: 'price', marks: [[0, 5]] }
  // `column` counts from 1 but `marks` from 0 with an exclusive end: the first `Price` starts at
  // index 4, which gives column 5 and the range 4 to 9. The excerpts lack the line ending and the
  // trailing spaces.
  expect(hits).toEqual([
    hit('a.ts', {
      line: 1,
      column: 5,
      content: 'one Price price',
      marks: [
        [4, 9],
        [10, 15],
      ],
    }),
    hit('a.ts', { line: 3, column: 5, content: 'the PRICE', marks: [[4, 9]] }),
    hit('deep/1/2/3/4/5.ts', found),
    hit('src/main/java/com/example/shop/Cart.java', found),
  ])
  expect(incomplete).toContain('large.txt')
})

it('searches unsaved texts in place of their files', async () => {
  write({ 'src/a.ts': 'old', 'b.ts': 'old', 'c.ts': 'old' })
  const unsaved = [
    { path: join(root, 'src/a.ts'), text: 'new\nold' },
    { path: join(root, 'b.ts'), text: 'new' },
  ]
  const found = async (query: string) =>
    (await searchFiles(search, root, { query, unsaved })).hits.map(({ name, line }) => `${name} ${line}`)
  expect(await found('old')).toEqual(['c.ts 1', 'a.ts 2'])
  expect(await found('new')).toEqual(['b.ts 1', 'a.ts 1'])
})

// `slice(1)` leaves only `大猫咪`. Chinese characters next to a match don't prevent a whole word, so
// `cat` is found in `cat猫`, but the letter before `猫` does. An invalid or empty query gives no
// hits instead of an error.
it.each([
  [{ query: 'Cat' }, ['cat', 'Cat', 'concat(a.b)', 'cat猫']],
  [{ query: 'Cat', matchCase: true }, ['Cat']],
  [{ query: 'cat', matchWholeWord: true }, ['cat', 'Cat', 'cat猫']],
  [{ query: '猫', matchWholeWord: true }, ['cat猫', '大猫咪'].slice(1)],
  [{ query: 'a.b' }, ['concat(a.b)']],
  [{ query: '^c.t$', useRegex: true }, ['cat', 'Cat']],
  [{ query: '(', useRegex: true }, []],
  [{ query: '' }, []],
])('understands %j', async (options, lines) => {
  write({ 'a.txt': 'cat\r\nCat\r\nconcat(a.b)\r\ncat猫\r\n大猫咪' })
  expect((await searchFiles(search, root, options)).hits.map(({ content }) => content)).toEqual(lines)
})

it.each([
  [['*.ts'], [], ['a.ts', 'src/b.ts', 'src/deep/c.ts']],
  [['src/*.ts'], [], ['src/b.ts']],
  [['**/c.?s', '*.md'], [], ['d.md', 'src/deep/c.ts']],
  [['src/**'], ['**/deep/**'], ['src/b.ts']],
  [[], ['*.ts'], ['d.md']],
])('searches files that match %j but not %j', async (includePatterns, excludePatterns, names) => {
  write({ 'a.ts': 'x', 'd.md': 'x', 'src/b.ts': 'x', 'src/deep/c.ts': 'x' })
  const { hits } = await searchFiles(search, root, { query: 'x', includePatterns, excludePatterns })
  expect(hits.map(({ path }) => path)).toEqual(names.map((name) => join(root, name)))
})

// Naming a hidden file or folder in an include pattern is enough to search it, even without
// `withHidden`. Excluding a folder by its name leaves out everything below it.
it.each([
  [{}, ['a.ts']],
  [{ withHidden: true }, ['.env', '.github/ci.yml', 'a.ts', 'build/deep/out/web.js', 'node_modules/x/x.js']],
  [{ includePatterns: ['.github'] }, ['.github/ci.yml']],
  [{ includePatterns: ['build/**'] }, ['build/deep/out/web.js']],
  [{ includePatterns: ['.env', 'node_modules/x/*.js'] }, ['.env', 'node_modules/x/x.js']],
  [{ withHidden: true, excludePatterns: ['build', '.github/', 'node_modules'] }, ['.env', 'a.ts']],
])('searches hidden folders if they are shown or named: %j', async (options, names) => {
  // `.git/config` is in none of the expected lists: it stays out even if hidden files are shown.
  const all = [
    'a.ts',
    '.env',
    '.github/ci.yml',
    'build/deep/out/web.js',
    'node_modules/x/x.js',
    '.git/config',
  ]
  write(Object.fromEntries(all.map((name) => [name, 'x'])))
  // The second round passes the same files as an explicit list, which must give the same hits as
  // reading the folder.
  for (const files of [undefined, all]) {
    const { hits } = await searchFiles(search, root, { query: 'x', ...options, files })
    expect(hits.map(({ path }) => path)).toEqual(names.map((name) => join(root, name)))
  }
})

it('searches only the given files, without those that a search of the folder leaves out', async () => {
  write({ 'a.ts': 'x', 'src/b.ts': 'x', 'src/c.ts': 'x', 'src/d.md': 'x', '.git/e.ts': 'x' })
  // Only `b.ts` passes: `d.md` doesn't match the glob, `.git` is never searched, `gone.ts` doesn't
  // exist and `src` is a folder. `c.ts` would match but isn't in the list.
  const files = ['src/b.ts', 'src/d.md', '.git/e.ts', 'src/gone.ts', 'src']
  const { hits } = await searchFiles(search, root, { query: 'x', includePatterns: ['*.ts'], files })
  expect(hits.map(({ name }) => name)).toEqual(['b.ts'])
})

it('stops at 500 hits and reports that', async () => {
  // Neither file reaches the limit alone, so this also checks that hits are counted across files.
  write({ 'a.txt': 'x\n'.repeat(400), 'b.txt': 'x\n'.repeat(400) })
  const { hits, incomplete } = await searchFiles(search, root, { query: 'x' })
  expect(hits).toHaveLength(500)
  expect(incomplete).toContain('500')
})

it('shows hits in the project before hits in its packages', async () => {
  // The package alone has more hits than the limit, and its folder comes first by name. The hit in
  // `src` would be lost if packages weren't searched last.
  write({ 'src/a.ts': 'x', 'node_modules/x/x.js': 'x\n'.repeat(600) })
  const { hits } = await searchFiles(search, root, { query: 'x', withHidden: true })
  expect([hits.length, hits[0]!.name]).toEqual([500, 'a.ts'])
})

it('shows a match far out in a long line', async () => {
  write({ 'a.txt': `  ${'a'.repeat(1000)} needle ${'b'.repeat(1000)}` })
  const [hit] = (await searchFiles(search, root, { query: 'needle' })).hits
  const [[start, end] = []] = hit!.marks
  // Two spaces, 1000 letters and one space precede the match, so its index is 1003 and its column
  // 1004. The marks refer to the excerpt, so the match is cut out of `content` to check them.
  expect([hit!.column, hit!.content.slice(start, end)]).toEqual([1004, 'needle'])
})

it('stops a pattern that never ends, keeps the hits found so far, and damages no file', async () => {
  // Without a `b` at the end, `(a+)+b` tries every way to split the letters into groups, and each
  // further letter doubles their number.
  const trap = `${'a'.repeat(60)}!`
  const names = ['1.txt', '2.txt', '3.txt']
  // The search and the replacement run at the same time, so each gets its own copy of the files.
  for (const folder of ['searched', 'replaced'])
    write({ [`${folder}/1.txt`]: 'aab', [`${folder}/2.txt`]: trap, [`${folder}/3.txt`]: 'aab' })
  const options = { query: '(a+)+b', useRegex: true, replaceText: 'X' }
  const [{ hits }, answer] = await Promise.all([
    searchFiles(search, join(root, 'searched'), options),
    replaceAllFiles(
      root,
      names.map((name) => join(root, 'replaced', name)),
      options,
    ),
  ])
  expect(hits.map(({ name }) => name)).toEqual(['1.txt'])
  // How many files are replaced before the pattern gets stuck varies, but each file is complete and counted correctly.
  const [first, trapped, last] = names.map((name) => read(`replaced/${name}`))
  expect(trapped).toBe(trap)
  const replaced = [first, last].filter((text) => text === 'X').length
  expect([first, last].filter((text) => text === 'aab')).toHaveLength(2 - replaced)
  // If only `1.txt` is done before the pattern gets stuck, the answer is 1 replaced and 3 - 1 = 2
  // errors.
  expect(answer).toEqual({ replacedCount: replaced, errorCount: 3 - replaced })
})

it('replaces all matches and leaves all other bytes unchanged', async () => {
  write({ 'a.txt': '\uFEFFcost: 5\r\ncost: 6\r\n' })
  const file = join(root, 'a.txt')
  // Without a regular expression, `$$&` must arrive as typed, although `String.replace` would read
  // `$$` as a single `$`.
  expect(await replaceInFile(file, { query: 'cost', replaceText: '$$&' })).toEqual({ replaced: true })
  expect(read('a.txt')).toBe('\uFEFF$$&: 5\r\n$$&: 6\r\n')
  // Here `$2` is the digit and `$$` a single `$`. The pattern can only match if the byte order
  // mark and the `\r` are kept away from it, since `\S` doesn't match the mark and `$` needs the
  // end of the text.
  await replaceInFile(file, { query: '^(\\S+): (\\d)$', replaceText: '$2=$$', useRegex: true })
  expect(read('a.txt')).toBe('\uFEFF5=$\r\n6=$\r\n')
  expect(await replaceInFile(file, { query: 'none', replaceText: '' })).toEqual({ replaced: false })
})

it('says that a text becomes too long, and leaves it unchanged', async () => {
  // 600,000 letters times 1000 make 600 million characters, more than V8 can hold in one string.
  const text = 'a'.repeat(600_000)
  write({ 'a.txt': text })
  const options = { query: 'a', replaceText: 'b'.repeat(1000) }
  await expect(replaceInFile(join(root, 'a.txt'), options)).rejects.toThrow('替换后的文件太大')
  expect(read('a.txt')).toBe(text)
})

it('undoes a replacement except in files that have changed since', async () => {
  write({ 'a.txt': '\uFEFFa\r\n', 'b.txt': 'a' })
  const former = new ReplacedTexts()
  const paths = ['a.txt', 'b.txt'].map((name) => join(root, name))
  await replaceAllFiles(root, paths, { query: 'a', replaceText: 'x' }, former)
  // Restoring `b.txt` now would destroy this newer text, so it must count as an error.
  write({ 'b.txt': 'mine' })
  expect(await former.restore()).toEqual({ restoredCount: 1, errorCount: 1 })
  expect([read('a.txt'), read('b.txt')]).toEqual(['\uFEFFa\r\n', 'mine'])
  // The first call forgets all kept texts, including the one that it couldn't restore.
  expect(await former.restore()).toEqual({ restoredCount: 0, errorCount: 0 })
})

// No match may span lines or include a line ending, the empty text after the last line ending
// isn't a line, and `.` takes an emoji as a whole rather than half of its surrogate pair.
it.each([
  ['x+$', '-', 'axx\nb\n', 'a-\nb\n'],
  ['[^b]+', '-', 'aa\nba\r\naa', '-\nb-\r\n-'],
  ['a\\s+b', '-', 'a\nb a b', 'a\nb -'],
  ['^$', '-', 'a\n\n', 'a\n-\n'],
  ['.', '$&,', '中😀\n', '中,😀,\n'],
])('replaces %j only in the lines that the search shows', async (query, replaceText, before, after) => {
  write({ 'a.txt': before })
  const options = { query, replaceText, useRegex: true }
  const changed = before.split('\n').flatMap((line, at) => (line === after.split('\n')[at] ? [] : [at + 1]))
  expect((await searchFiles(search, root, options)).hits.map(({ line }) => line)).toEqual(changed)
  await replaceInFile(join(root, 'a.txt'), options)
  expect(read('a.txt')).toBe(after)
})

it('replaces in GBK texts, and refuses files that are undecodable, missing or outside the folder', async () => {
  const latin = Uint8Array.from([0x67, 0x72, 0xfc, 0x6e, 0x61]) // "grüna"
  write({ 'inside/latin.txt': latin, 'inside/a.txt': 'a', 'outside.txt': 'a' })
  const options = { query: 'a', replaceText: 'b' }
  write({ 'gbk.txt': Uint8Array.from([0xc4, 0xe3, 0xba, 0xc3, 0x61]) }) // "你好a"
  expect(await replaceInFile(join(root, 'gbk.txt'), options)).toEqual({ replaced: true })
  // The file stays in GBK: only the last byte changes, from 61 to 62.
  expect(readFileSync(join(root, 'gbk.txt')).toString('hex')).toBe('c4e3bac362')
  await expect(replaceInFile(join(root, 'inside/latin.txt'), options)).rejects.toThrow('不是 UTF-8')
  const paths = ['inside/latin.txt', 'inside/a.txt', 'inside/missing.txt', 'outside.txt'].map((name) =>
    join(root, name),
  )
  // Only `inside/a.txt` is replaced. The three errors are the undecodable file, the missing one
  // and the one outside the folder.
  expect(await replaceAllFiles(join(root, 'inside'), paths, options)).toEqual({
    replacedCount: 1,
    errorCount: 3,
  })
  expect(read('outside.txt')).toBe('a')
  expect(Uint8Array.from(readFileSync(join(root, 'inside/latin.txt')))).toEqual(latin)
})
