/*
 * Tests the project handlers through a bridge, as a page calls them, and uses ProjectIndexer and
 * findSymbols directly where entries or patterns matter. Each test has its own folder, bridge and
 * window, so it begins without an index. The projects are real files on disk, made by a helper
 * that also creates the folders they need.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { EditorApi } from '../../../shared/hostApi/editor'
import type { Handlers } from '../../../shared/hostApi/hostApi'
import { Bridge } from '../../bridge/bridge'
import { TestWindow } from '../../bridge/testWindow'
import { findSymbols } from './findSymbols'
import { ProjectIndexer } from './ProjectIndexer'
import { projectOperations } from './projectOperations'

let root: string
let page: TestWindow
beforeEach(() => {
  // The parent folder has the name of a build folder, which must not matter.
  root = join(mkdtempSync(join(tmpdir(), 'index-')), 'build')
  const bridge = new Bridge()
  bridge.handle('editor', projectOperations() as Handlers<EditorApi>)
  page = new TestWindow(bridge)
})
// The parent is the folder that mkdtempSync made; removing just root would leave it behind.
afterEach(() => rmSync(dirname(root), { recursive: true, force: true }))

function write(files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true })
    writeFileSync(join(root, name), text)
  }
}

const ask = <Name extends keyof EditorApi>(name: Name, ...args: Parameters<EditorApi[Name]>) =>
  page.call<Awaited<ReturnType<EditorApi[Name]>>>(`editor.${name}`, ...args)

it.each([
  ['export async function load() {', 'function', 'load'],
  ['export abstract class Shape {', 'class', 'Shape'],
  ['type Id = string', 'type', 'Id'],
  ['export const limit: number = 3', 'variable', 'limit'],
  ['def read(path):', 'function', 'read'],
  ['type Server struct {', 'type', 'Server'],
  ['trait Draw {', 'interface', 'Draw'],
  ['  async save(file) {', 'method', 'save'],
  ['  if (ready) {', 'method', 'if'],
  ['    def inner(self):', undefined, undefined],
  ['const { a } = b', undefined, undefined],
])('%j declares a %s', (line, kind, name) => {
  // The leading line break puts the declaration at index 1, which shows that lines count from 0.
  // The carriage return shows that Windows line ends don't disturb the patterns.
  expect(findSymbols(`\n${line}\r\n`)).toEqual(kind ? [{ name, kind, startLine: 1, endLine: 1 }] : [])
})

it('finds the symbols of a project, except in installed or generated files', async () => {
  // No indexer exists until a build is given a folder, so this build fails and the next two calls
  // return their fallbacks.
  expect(await ask('buildProjectIndex')).toEqual({ success: false, error: 'No workspace path' })
  expect(await ask('getProjectSummary')).toBe('No project indexed')
  expect(await ask('searchProjectSymbols', 'user')).toEqual([])
  write({
    '源码/user.ts': 'export function getUser() {}\nconst userName = 1\n',
    '源码/distance.py': 'def distance(a):\n',
    '.github/deploy.yml': 'on: push',
    'node_modules/x/index.js': 'function user() {}',
    'target/user.rs': 'fn user() {}',
    'photo.png': '',
  })
  // The link leads back to the project itself. If the worker followed it, it would find the same
  // files again and again.
  symlinkSync(root, join(root, 'loop'))
  // The files are user.ts, distance.py and deploy.yml, the last without symbols; the symbols are
  // getUser, userName and distance. The picture is left out by its extension, the others by their
  // folders' names.
  expect(await ask('buildProjectIndex', root)).toEqual({ success: true, totalFiles: 3, totalSymbols: 3 })
  const found = await ask('searchProjectSymbols', 'USER')
  expect(found.map(({ file, symbol }) => [file.filePath, symbol.name, symbol.startLine])).toEqual([
    [join(root, '源码/user.ts'), 'getUser', 0],
    [join(root, '源码/user.ts'), 'userName', 1],
  ])
  const [project, files, symbols, languages, folders] = (await ask('getProjectSummary')).split('\n')
  expect([project, files, symbols, folders]).toEqual([
    ...[`Project: ${root}`, 'Files: 3', 'Symbols: 3', 'Directories: 2'],
  ])
  // Each language has one file, so their order depends on the order in which files were found;
  // hence the sorting. The split cuts at a colon only if another "word: " follows, so "python: 1
  // files" stays whole.
  expect(languages!.split(/: (?=\w+: )|, /).toSorted()).toEqual([
    ...['Languages', 'plaintext: 1 files', 'python: 1 files', 'typescript: 1 files'],
  ])
})

it('updates single files', async () => {
  write({ 'a.ts': 'class A {}', 'b.ts': 'class B {}' })
  const indexer = new ProjectIndexer(root)
  await indexer.buildIndex()
  const a = join(root, 'a.ts')
  const before = indexer.getIndex().files.get(a)
  // The text is unchanged, so its hash is equal and the very same object must come back, not a
  // fresh entry with a later time.
  expect(await indexer.indexFile(a)).toBe(before)
  write({ 'a.ts': 'class A {}\nclass C {}' })
  expect((await indexer.indexFile(a))?.symbols).toHaveLength(2)
  // The new entry for a.ts replaces the old one: 2 symbols there and 1 in b.ts make 3.
  expect(indexer.getIndex()).toMatchObject({ totalFiles: 2, totalSymbols: 3 })
  // A folder is no file, so there is no entry for it and the index stays as it was.
  expect(await indexer.indexFile(root)).toBeUndefined()
  expect([indexer.removeFile(a), indexer.removeFile(a)]).toEqual([true, false])
  expect(indexer.getIndex()).toMatchObject({ totalFiles: 1, totalSymbols: 1 })
})

it('describes a file, related files and the project for a model', async () => {
  // The function stands at index 240 of 250, beyond the 200 lines that the context keeps. Finding
  // its name shows that symbols are taken from the whole text.
  const long = Array.from({ length: 250 }, (_, at) => `// ${at}`).with(240, 'function last() {}')
  write({
    'a/utils.ts': long.join('\n'),
    'a/helpers.ts': 'function help() {}\nfunction more() {}',
    'b/utils.py': '',
    'b/other.py': '',
  })
  const path = join(root, 'a/utils.ts')
  const request = { currentFilePath: path, openFilePaths: [path], workspacePath: root }
  // This must come before the build: with no indexer set, the context still has to name the
  // project's folders.
  const unknown = await ask('buildCodeContext', request)
  expect(unknown.context.projectStructure.directories.toSorted()).toEqual([join(root, 'a'), join(root, 'b')])
  await ask('buildProjectIndex', root)
  const { context, formatted } = await ask('buildCodeContext', request)
  expect(context).toMatchObject({
    currentFile: { language: 'typescript', lines: 250, symbols: ['last'] },
    openTabs: [path],
    projectStructure: { fileCount: 4 },
  })
  expect(context.currentFile?.content.split('\n')).toHaveLength(200)
  // Dropping the comment lines of the long file leaves the frame around it. Related files are
  // those in the same folder or with the same base name, while b/other.py is neither and must not
  // appear.
  expect(formatted.split('\n').filter((line) => !line.startsWith('// '))).toEqual([
    `## Current File: ${path}`,
    'Language: typescript (250 lines)',
    'Symbols: last',
    '```typescript',
    '```',
    '',
    '## Related Files (2)',
    `- ${join(root, 'a/helpers.ts')} (typescript) [relevance: 0.8]`,
    '  Symbols: help, more',
    `- ${join(root, 'b/utils.py')} (python) [relevance: 0.5]`,
    '',
    `## Project: ${root}`,
    'Files: 4',
    expect.stringMatching(/^Languages: (?:typescript, python|python, typescript)$/),
  ])
})

it('compares two texts', async () => {
  expect(await ask('computeDiff', { oldText: 'a\nb', newText: 'a\nc' })).toMatchObject({
    diff: { stats: { additions: 1, deletions: 1, unchanged: 1 } },
    unified: '@@ -2,1 +2,1 @@\n-b\n+c',
  })
})
