/*
 * Exercises the file tools through a real ToolRegistry on real files in a temporary folder, so
 * paths, encodings, file modes and links are those of the system. A test puts files into its own
 * workspace, runs tools by name through call, and then checks the answer, the bytes on disk, or
 * both. Writes answer with a _backupId, which the tests hand to the backup service to undo them.
 * The registry is shared by all tests, while the workspace and the backup service are set up anew
 * before each one.
 */
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Document, Packer, Paragraph } from 'docx'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { ToolRegistry } from '../registry/ToolRegistry'
import type { ToolArgs, ToolResultRecord } from '../registry/types'
import { getBackupService, initFileBackupService } from '../../workspace/history/FileBackupService'
import { registerFileTools } from './registerFileTools'

/**
 * The temporary folder can itself be reached through a link, as on macOS. Its real path is taken
 * because tests compare the paths in answers with paths built from this root.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), 'file-tools-')))
vi.stubEnv('HOME', root) // otherwise everything in a temporary folder is open to tasks
const registry = new ToolRegistry()
const closeFileTools = registerFileTools(registry, (_reason, _path, action) => action())
let workspace: string
let runs = 0

// The counter gives each test an empty folder of its own. The task is 't' throughout, so it is the
// differing paths that keep the backups of one test apart from those of another.
beforeEach(() => {
  workspace = join(root, `workspace${++runs}`)
  mkdirSync(join(workspace, 'src'), { recursive: true })
  initFileBackupService()
})
afterAll(() => {
  vi.unstubAllEnvs()
  closeFileTools()
  rmSync(root, { recursive: true })
})

const inside = (name: string) => join(workspace, name)
const put = (name: string, content: string | Buffer) => writeFileSync(inside(name), content)
const text = (name: string) => readFileSync(inside(name), 'utf8')
/**
 * The extra context is spread last, so a test can add currentCwd, allowedPaths or a signal, or
 * override the defaults.
 */
const call = async (name: string, args: ToolArgs, more = {}) =>
  (await registry.executeTool(name, args, {
    workspacePath: workspace,
    taskId: 't',
    ...more,
  })) as ToolResultRecord

test('three edits and three undos restore the original bytes, line endings, BOM and file mode', async () => {
  const first = Buffer.from('\uFEFF#!/bin/sh\r\necho one\r\necho two\r\n')
  put('run.sh', first)
  chmodSync(inside('run.sh'), 0o754)
  // The calls run one after another because each builds on the text left by the one before. The
  // arguments use \n although the file has \r\n: 'one\necho' must still match across the line end,
  // and the inserted and appended lines must take on \r\n.
  const writes = [
    await call('replace-in-file', { filePath: 'run.sh', oldString: 'one\necho', newString: '1\n\necho' }),
    await call('code-insert', { path: 'run.sh', line: 2, content: 'set -e' }),
    await call('file-append', { path: 'run.sh', content: 'exit 0\n' }),
  ]
  expect(text('run.sh')).toBe('\uFEFF#!/bin/sh\r\nset -e\r\necho 1\r\n\r\necho two\r\nexit 0\r\n')
  // The mask drops the bits for the file type, which statSync returns together with the
  // permissions.
  expect(statSync(inside('run.sh')).mode & 0o777).toBe(0o754)

  initFileBackupService() // as after a restart of the program
  const backups = getBackupService()
  expect(await backups.getTaskBackupCount(inside('run.sh'), 't')).toEqual({ total: 3, task: 3, history: 0 })
  // The newest write is undone first, since a write that has a later one on top of it can't be
  // undone by undoLatest. After the third undo the file must equal the first buffer byte for byte,
  // BOM included.
  for (const { _backupId } of writes.toReversed())
    expect(await backups.undoLatest(inside('run.sh'), _backupId!)).toBe(true)
  expect(readFileSync(inside('run.sh')).equals(first)).toBe(true)
  expect(statSync(inside('run.sh')).mode & 0o777).toBe(0o754)
  // A backup that has been used up gives false and doesn't throw.
  expect(await backups.undoLatest(inside('run.sh'), writes[0]!._backupId!)).toBe(false)
})

test('previews an edit without changing the file', async () => {
  put('a.txt', 'one\ntwo\n')
  const preview = (name: string, args: ToolArgs) =>
    registry.getTool(name)!.previewOf(args, { workspacePath: workspace })
  const edit = { filePath: 'a.txt', oldString: 'two', newString: '2' }
  expect(await preview('replace-in-file', edit)).toEqual({ original: 'one\ntwo\n', modified: 'one\n2\n' })
  expect(await preview('file-write', { path: 'b.txt', content: 'b' })).toEqual({
    original: '',
    modified: 'b',
  })
  // An edit whose oldString isn't in the file has no preview, and neither has a deletion. Both
  // give undefined where a real call of the edit would fail.
  expect(await preview('replace-in-file', { ...edit, oldString: 'three' })).toBeUndefined()
  expect(await preview('file-delete', { path: 'a.txt' })).toBeUndefined()
  expect([text('a.txt'), existsSync(inside('b.txt'))]).toEqual(['one\ntwo\n', false])
})

test('parallel writes to a file lose no change', async () => {
  put('log.txt', '')
  symlinkSync('log.txt', inside('link.txt'))
  const lines = Array.from({ length: 20 }, (_, index) => `line ${index}\n`)
  // Even indexes write through the link and odd ones through the file itself. Changes must
  // therefore queue by the real file: with a queue for each given path, two appends could read the
  // same old text and one line would be lost.
  await Promise.all(
    lines.map((content, at) => call('file-append', { path: at % 2 ? 'log.txt' : 'link.txt', content })),
  )
  // Both sides are sorted because only completeness is checked, not order. The added '' stands for
  // what split leaves behind the last line end, so 20 lines give 21 entries.
  expect(text('log.txt').split('\n').sort()).toEqual([...lines.map((line) => line.trim()), ''].sort())
  expect(lstatSync(inside('link.txt')).isSymbolicLink()).toBe(true)
})

// Both files are empty at some point, but only one of them existed before its write. Undo has to
// bring back 'empty.txt' with no content and remove 'new/deep.txt', so emptiness alone can't mean
// that a file was absent.
test('undo distinguishes a new file from an empty one', async () => {
  put('empty.txt', '')
  const changed = await call('file-write', { path: 'empty.txt', content: 'x' })
  const made = await call('file-write', { path: 'new/deep.txt', content: '' })
  expect([changed.created, made.created]).toEqual([false, true])
  const backups = getBackupService()
  expect(await backups.undoLatest(inside('empty.txt'), changed._backupId!)).toBe(true)
  expect(await backups.undoLatest(inside('new/deep.txt'), made._backupId!)).toBe(true)
  // The folder created for the file is removed as well.
  expect([existsSync(inside('empty.txt')), existsSync(inside('new'))]).toEqual([true, false])
})

test('undo restores only the given write and keeps later changes by others', async () => {
  put('a.txt', '0')
  const first = await call('file-write', { path: 'a.txt', content: '1' })
  const second = await call('file-write', { path: 'a.txt', content: '2' })
  const backups = getBackupService()
  expect(await backups.getDiff(inside('a.txt'), first._backupId)).toEqual({ original: '0', modified: '1' })
  // The content went from '0' to '1' to '2'. The first write is no longer the latest, so undoing
  // it alone is refused.
  expect(await backups.undoLatest(inside('a.txt'), first._backupId!)).toBe(false)
  put('a.txt', 'by hand')
  const changes = [first, second].map(({ _backupId }) => ({
    filePath: inside('a.txt'),
    backupId: _backupId!,
  }))
  // The text on disk is neither '1' nor '2' now, so both changes are left as they are and marked
  // with changedSince.
  expect(await backups.undo(changes)).toMatchObject({
    undone: [],
    left: [{ changedSince: true }, { changedSince: true }],
  })
  expect(text('a.txt')).toBe('by hand')
  // With true as the second argument, undo goes back to '0' in spite of the manual change, and the
  // overwritten text survives in the file that kept names.
  const { kept } = await backups.undo(changes, true)
  expect(text('a.txt')).toBe('0')
  expect(readFileSync(kept!, 'utf8')).toBe('by hand')
  expect(await backups.undo(changes)).toMatchObject({ undone: [], left: [{}, {}] })
})

// One link leads straight to a file outside, the other to a folder above the workspace, so the
// check has to cover links in the middle of a path as well as at its end. '../secret.txt' uses no
// link and gets a different message.
test('rejects links that lead out of the workspace, but can delete the link itself', async () => {
  const secret = join(root, 'secret.txt')
  writeFileSync(secret, 'key')
  symlinkSync(secret, inside('link'))
  symlinkSync(root, inside('src/up'))
  const refusal = '链接指向允许的目录之外'
  await expect(call('file-read', { path: 'link' })).rejects.toThrow(refusal)
  await expect(call('file-write', { path: 'src/up/new.txt', content: 'x' })).rejects.toThrow(refusal)
  await expect(call('file-delete', { path: 'src/up/secret.txt' })).rejects.toThrow(refusal)
  await expect(call('file-read', { path: '../secret.txt' })).rejects.toThrow('路径超出工作区范围')
  await expect(call('file-list', { path: 'src/up' })).rejects.toThrow(refusal)
  // The search must not report the content behind a link either. The same file becomes readable
  // once its folder is in allowedPaths.
  expect((await call('content-search', { pattern: 'key' })).total).toBe(0)
  expect(await call('file-read', { path: secret }, { allowedPaths: [root] })).toMatchObject({
    content: 'key',
  })

  // Deleting acts on the link and leaves its target alone. Undo must restore a link with the same
  // target, not a copy of the target's content.
  const { _backupId } = await call('file-delete', { path: 'link' })
  expect([existsSync(inside('link')), readFileSync(secret, 'utf8')]).toEqual([false, 'key'])
  await getBackupService().undoLatest(inside('link'), _backupId!)
  expect(readlinkSync(inside('link'))).toBe(secret)
})

test('a path from another machine is answered with the file of the project that it means', async () => {
  for (const name of ['a', 'b']) {
    mkdirSync(inside(name))
    put(`${name}/handler.py`, 'x = 1')
  }
  // Both folders hold a handler.py, so the name alone is ambiguous and the folder b in the foreign
  // path decides. The second path checks that '..' is resolved before this comparison.
  for (const path of ['/srv/app/b/handler.py', '/srv/app/b/../b/handler.py'])
    for (const [name, more] of [
      ['file-read', {}],
      ['replace-in-file', { oldString: 'x', newString: 'y' }],
    ] as const)
      await expect(call(name, { path, ...more })).rejects.toThrow('对应的文件是 b/handler.py')
  // Without a folder to tell a from b there must be no suggestion. The pattern is anchored at both
  // ends, so any further text in the message fails the test.
  await expect(call('file-read', { path: '/srv/app/handler.py' })).rejects.toThrow(/^路径不存在：\S+$/)
  await expect(call('file-write', { path: '/srv/app/new.py', content: '' })).rejects.toThrow('超出工作区')
})

test('accepts ../ within the workspace, and never deletes folders', async () => {
  put('a.txt', 'x')
  const more = { currentCwd: inside('src') }
  expect(await call('file-read', { path: '../a.txt' }, more)).toMatchObject({ path: inside('a.txt') })
  // From src, '..' is the workspace itself, which lies within the allowed area but is still a
  // folder.
  await expect(call('file-delete', { path: '..' }, more)).rejects.toThrow()
  await expect(call('file-delete', { path: '.' }, more)).rejects.toThrow('是目录')
  await expect(call('file-delete', { path: '.' })).rejects.toThrow('是目录')
  // Listing a folder in allowedPaths doesn't open the application's own files to deletion.
  const own = join(import.meta.dirname, 'toolPath.ts')
  await expect(call('file-delete', { path: own }, { allowedPaths: [import.meta.dirname] })).rejects.toThrow(
    '应用自身',
  )
})

test.each([
  ['web/src/About.vue', 'web/src/About.vue'],
  ['web/new/Page.vue', 'web/new/Page.vue'],
  ['server/index.js', 'server/index.js'],
  ['src/About.vue', 'web/src/About.vue'],
  ['./server/index.js', 'web/server/index.js'],
  ['package.json', 'web/package.json'],
  ['fresh/index.js', 'web/fresh/index.js'],
  ['docs/index.md', 'web/docs/index.md'],
])('after `cd web`, %s is %s', async (path, place) => {
  // In this setup server has a package.json and docs has none. 'server/index.js' stays at the top
  // of the workspace, while 'docs/index.md' goes below web. A leading './' forces the current
  // folder even for server.
  for (const folder of ['web/src', 'server', 'docs']) mkdirSync(inside(folder), { recursive: true })
  for (const name of ['package.json', 'server/package.json']) put(name, 'old')
  const { path: written } = await call('file-write', { path, content: 'new' }, { currentCwd: inside('web') })
  expect(written).toBe(inside(place))
  expect(readFileSync(inside(place), 'utf8')).toBe('new')
})

const manyLines = 'a()\nb()\n'.repeat(20)

test.each([
  '...',
  'a()\n// ... existing code ...\n',
  'a()\n… rest of the file unchanged\n',
  'a()\n# 其余代码保持不变\n',
  'a()\n/* The rest of the code remains the same */\n',
  'a()\n（以下内容省略）',
])('rejects writing %j in place of a longer file', async (content) => {
  put('a.js', manyLines)
  await expect(call('file-write', { path: 'a.js', content })).rejects.toThrow('代替了文件的大部分内容')
  // The old string leaves out only the first line, 4 of 160 characters, so this edit would lose
  // nearly as much as writing the whole file.
  const edit = { filePath: 'a.js', oldString: manyLines.slice(4), newString: content }
  await expect(call('replace-in-file', edit)).rejects.toThrow('代替了文件的大部分内容')
  expect(text('a.js')).toBe(manyLines)
})

// These contents resemble an omission but lose nothing by mistake: there is no earlier file, the
// new text is plainly short, a sentence merely speaks of unchanged code, the full text is still
// there, or the dots are spread syntax.
test.each([
  ['none', 'ready'],
  ['...', undefined],
  ['', manyLines],
  ['TODO\n', manyLines],
  ['改配置时，其余代码保持不变。\n', manyLines],
  [`${manyLines}// ...\n`, manyLines],
  ['f(\n  ...rest,\n)\n', manyLines],
])('accepts %j as the content of a file', async (content, before) => {
  if (before) put('a.txt', before)
  await call('file-write', { path: 'a.txt', content })
  expect(text('a.txt')).toBe(content)
})

test("write-to-file replaces an existing file but doesn't create one", async () => {
  await expect(call('write-to-file', { filePath: 'new.ts', content: 'x' })).rejects.toThrow('file-write')
  expect(existsSync(inside('new.ts'))).toBe(false)
  put('old.ts', 'a')
  await call('write-to-file', { filePath: 'old.ts', content: 'b' })
  expect(text('old.ts')).toBe('b')
})

// The byte 0xfc isn't valid UTF-8, so writing the decoded text back would destroy it. Reading is
// still allowed, with U+FFFD in its place and a warning. The refused calls must leave the bytes as
// they were and create no backup.
test('rejects edits that would damage a file, and changes nothing once the task is stopped', async () => {
  const german = Buffer.from([0x67, 0x72, 0xfc, 0x6e]) // "grün" in Latin-1
  put('old.txt', german)
  await expect(call('file-append', { path: 'old.txt', content: 'x' })).rejects.toThrow('不是 UTF-8')
  await expect(
    call('file-write', { path: 'old.txt', content: 'x' }, { signal: AbortSignal.abort() }),
  ).rejects.toThrow('已停止')
  expect(readFileSync(inside('old.txt')).equals(german)).toBe(true)
  expect((await getBackupService().getTaskBackupCount(inside('old.txt'), 't')).total).toBe(0)
  expect(await call('file-read', { path: 'old.txt' })).toMatchObject({
    content: 'gr\uFFFDn',
    encodingWarning: expect.any(String),
  })
})

test.each([
  ['GBK', Buffer.from('d0d5c3fb2c310d0a', 'hex')],
  ['UTF-16', Buffer.from('\uFEFF姓名,1\r\n', 'utf16le')],
])('reads, searches and edits a file in %s without changing its encoding', async (encoding, first) => {
  put('list.csv', first)
  expect(await call('file-read', { path: 'list.csv' })).toMatchObject({
    content: '姓名,1\r\n',
    totalLines: 1,
    encodingWarning: expect.stringContaining(encoding),
  })
  expect((await call('content-search', { pattern: '^姓名' })).matches).toEqual(['list.csv:1: 姓名,1'])
  // The second edit reverses the first, so the file must return to its first bytes. That fails if
  // either edit changes the encoding, the BOM or the \r\n line ends.
  await call('replace-in-file', { filePath: 'list.csv', oldString: '1\n', newString: '2\n李四,3\n' })
  await call('replace-in-file', { filePath: 'list.csv', oldString: '2\n李四,3\n', newString: '1\n' })
  expect(readFileSync(inside('list.csv')).equals(first)).toBe(true)
})

test('pages of a long file join without a gap', async () => {
  const whole = Array.from({ length: 3000 }, (_, index) => `第 ${index + 1} 行 "quoted"\n`).join('')
  put('long.txt', whole)
  const first = await call('file-read', { path: 'long.txt' })
  expect(first).toMatchObject({ startLine: 1, endLine: 3000, totalLines: 3000, content: whole })
  const next = first.nextOffset as number
  // Offsets count from 1 and nextOffset is the first line not yet seen, so the lines before it are
  // the first next - 1. The size is measured as JSON, where a quote or a line break takes two
  // characters.
  const seen = whole
    .split('\n')
    .slice(0, next - 1)
    .join('\n')
  expect(JSON.stringify(seen).length).toBeLessThanOrEqual(28_002)
  expect(JSON.stringify(seen).length).toBeGreaterThan(27_900)
  const page = await call('file-read', { path: 'long.txt', offset: next, limit: 150 })
  expect(page).toMatchObject({ startLine: next, endLine: next + 149 })
  expect(whole.startsWith(`${seen}\n${String(page.content)}`)).toBe(true)
  await expect(call('file-read', { path: 'long.txt', offset: 3001 })).rejects.toThrow('共 3000 行')

  put('huge.txt', 'x'.repeat(1_000_000))
  await expect(call('file-read', { path: 'huge.txt' })).rejects.toThrow('文件过大（1000000 字符）')
  put('image.bin', Buffer.from([1, 0, 2]))
  await expect(call('file-read', { path: 'image.bin' })).rejects.toThrow('不是文本文件')
  put('报价.xlsx', Buffer.from('PK\x03\x04\0\0'))
  await expect(call('file-read', { path: '报价.xlsx' })).rejects.toThrow('文件已损坏')
  put('旧合同.doc', Buffer.from('d0cf11e0', 'hex'))
  await expect(call('file-read', { path: '旧合同.doc' })).rejects.toThrow('soffice')
})

test('an edit of an old Office format is refused with the command that converts it', async () => {
  put('报价.xls', Buffer.from('d0cf11e0', 'hex'))
  const edit = call('replace-in-file', { filePath: '报价.xls', oldString: 'A1', newString: '2' })
  await expect(edit).rejects.toThrow('--convert-to xlsx')
})

test.each([
  ['合同.docx', 'replace-in-file，新建请用 docx-generate'],
  ['报价.XLSX', 'xlsx-generate'],
  ['发布.ppt', 'pptx-generate'],
  ['发票.pdf', 'PDF 文件'],
  ['标志.png', 'image-gen'],
])('refuses to write plain text to %s', async (path, advice) => {
  const before = Buffer.from('PK\x03\x04\0\0')
  for (const tool of ['file-write', 'write-to-file', 'file-append']) {
    const args = { [tool === 'write-to-file' ? 'filePath' : 'path']: path, content: '付款分三期' }
    // Each tool is tried first without the file and then with it. A refusal must neither create
    // the file nor touch the bytes of an existing one.
    rmSync(inside(path), { force: true })
    await expect(call(tool, args)).rejects.toThrow(advice)
    expect(existsSync(inside(path))).toBe(false)
    put(path, before)
    await expect(call(tool, args)).rejects.toThrow(advice)
    expect(readFileSync(inside(path)).equals(before)).toBe(true)
  }
})

test('suggests files with the same name as a missing one, or files that mention it', async () => {
  put('src/login.ts', "import './session'\nfetch('users.json')\n")
  await expect(call('file-read', { path: 'login.ts' })).rejects.toThrow(
    /^文件不存在：.+\n相关文件：\nsrc\/login.ts$/,
  )
  await expect(
    call('replace-in-file', { filePath: 'users.json', oldString: 'a', newString: 'b' }),
  ).rejects.toThrow('src/login.ts')
  // 'lgoin' and 'login' consist of the same five letters, and the extension isn't compared, so the
  // mistyped name still finds its file. 'nowhere.ts' is neither similar nor mentioned in a file,
  // which leaves only the advice to search.
  await expect(call('file-read', { path: 'lib/lgoin.js' })).rejects.toThrow(/相关文件：\nsrc\/login.ts$/)
  await expect(call('file-read', { path: 'nowhere.ts' })).rejects.toThrow('file-search')
})

// Elsewhere a backslash is an ordinary character, so the whole path counts as one file name. Three
// folders hold a handler.py, and only the folder inside that name points to b.
test.skipIf(process.platform === 'win32')('suggests the file that a path of Windows means', async () => {
  for (const folder of ['a', 'b', 'c']) {
    mkdirSync(inside(folder))
    put(`${folder}/handler.py`, 'pass\n')
  }
  await expect(call('file-read', { path: 'C:\\app\\b\\handler.py' })).rejects.toThrow(
    /相关文件：\nb\/handler.py$/,
  )
})

test('lists and searches return paths that can be used in the next call', async () => {
  mkdirSync(inside('src/deep'))
  mkdirSync(inside('node_modules/x'), { recursive: true })
  put('src/deep/A.ts', 'const first = 1\nconst Second = 2\n')
  put('src/b.tsx', 'const second = 3\n')
  put('node_modules/x/A.ts', 'const second = 4\n')
  // A recursive list leaves out the content of node_modules, while a plain list of the top folder
  // still names it.
  const list = await call('file-list', { path: '.', recursive: true })
  expect(list.entries).toEqual(['src/', 'src/b.tsx', 'src/deep/', 'src/deep/A.ts'])
  expect((await call('file-list', {})).entries).toEqual(['node_modules/', 'src/'])
  expect((await call('file-search', { pattern: 'a.ts', path: 'src' })).files).toEqual(['src/deep/A.ts'])
  expect((await call('file-search', { pattern: 'src/*.ts?' })).files).toEqual(['src/b.tsx'])
  expect((await call('content-search', { pattern: 'SECOND\\b' })).matches).toEqual([
    'src/b.tsx:1: const second = 3',
    'src/deep/A.ts:2: const Second = 2',
  ])
  // Case leaves only src/b.tsx as a match, and the ignored pattern removes that one too.
  const precise = { pattern: 'second', caseSensitive: true, glob: '*.{ts,tsx}', ignore_globs: ['src/b*'] }
  expect((await call('content-search', precise)).total).toBe(0)
  // The path is relative to currentCwd, and so is the path in the answer.
  const up = await call(
    'content-search',
    { pattern: '= 1', path: 'A.ts' },
    { currentCwd: inside('src/deep') },
  )
  expect(up.matches).toEqual(['A.ts:1: const first = 1'])
})

test('searches the words of an office file that it is given, and names those that it has not looked into', async () => {
  const paragraphs = ['第一条', '押金两个月'].map((words) => new Paragraph(words))
  put('合同.docx', await Packer.toBuffer(new Document({ sections: [{ children: paragraphs }] })))
  put('笔记.md', '押金已付\n')
  const all = await call('content-search', { pattern: '押金' })
  expect(all).toMatchObject({
    matches: ['笔记.md:1: 押金已付'],
    notSearched: expect.stringContaining('合同.docx'),
  })
  const { content } = await call('file-read', { path: '合同.docx' })
  // The line number comes from what file-read returns, so both tools must count the lines of the
  // document in the same way.
  const line = String(content).split('\n').indexOf('押金两个月') + 1
  const named = await call('content-search', { pattern: '押金', path: '合同.docx' })
  expect(named.matches).toEqual([`合同.docx:${line}: 押金两个月`])
})
