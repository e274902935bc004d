import { mkdirSync, mkdtempSync, realpathSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { dependencyBlocks, formatDependencyPreview } from './dependencyPreview'
import { FileLocatingMemory, normalizeQuery } from './FileLocatingMemory'
import { folderToOpen } from './folderToOpen'

let folder: string
const at = (name: string) => join(folder, name)
const files: Record<string, string> = {
  'a/handler.py': 'def start():\n  pass\n',
  'src/util.js': 'export const a = 1',
  'src/logo.svg': '<svg/>',
  'src/components/App.tsx': `import { a } from '../util'\nimport logo from '../logo.svg'\nimport secret from '../../../outside'\n`,
  'src/list.ts': `import { a } from './util.js'\n`,
  'src/other.ts': `import { b } from './my-utils'\n`,
  'node_modules/x/util.js': '',
}

beforeAll(() => {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'locate-')))
  folder = join(root, 'project')
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(at(name)), { recursive: true })
    writeFileSync(at(name), text)
  }
  writeFileSync(join(root, 'outside.ts'), 'secret')
})
afterAll(() => rmSync(dirname(folder), { recursive: true }))

it('previews the files that import or are imported by a file, but none outside the workspace', async () => {
  const preview = async (name: string) =>
    formatDependencyPreview(at(name), await dependencyBlocks(at(name), { workspacePath: folder }))
  const util = await preview('src/util.js')
  expect(util).toContain('### 反向依赖（它引用了 util.js）: src/list.ts')
  expect(util).toContain('src/components/App.tsx')
  expect(util).not.toContain('src/other.ts')
  const app = await preview('src/components/App.tsx')
  expect(app).toContain('### 正向依赖（App.tsx 引用了它）: src/util.js')
  expect(app).not.toContain('secret')
  expect(app).not.toContain('<svg')
  expect(await preview('a/handler.py')).toBe('')
})

it.each([
  ['/Users/amy/shop/src/components/Cart.tsx', undefined, 'components/Cart.tsx'],
  ['C:\\proj\\lib\\util.js', undefined, 'lib/util.js'],
  ['/w/app2/README.md', '/w/app2', 'README.md'],
  ['/w/packages/b/src/config.json', '/w', 'packages/b/src/config.json'],
  ['/x/y/z/w.txt', undefined, 'y/z/w.txt'],
  ['/', undefined, ''],
])('%s is remembered as %s', (path, workspace, query) => {
  expect(normalizeQuery(path, workspace)).toBe(query)
})

it('remembers where a file was found until the file changes', async () => {
  const file = at('memory.json')
  const memory = new FileLocatingMemory(file)
  await memory.record(at('components/App.tsx'), at('src/components/App.tsx'), folder)
  const again = new FileLocatingMemory(file)
  expect(await again.lookup(at('components/App.tsx'), folder)).toBe(at('src/components/App.tsx'))
  expect(await again.lookup(at('components/Other.tsx'), folder)).toBeUndefined()
  utimesSync(at('src/components/App.tsx'), 1, 1)
  expect(await again.lookup(at('components/App.tsx'), folder)).toBeUndefined()
})

it('finds no folder to open for a path on a disk that doesn’t exist', () => {
  expect(folderToOpen(process.platform === 'win32' ? 'Q:\\a\\b.txt' : '/q/a/b.txt')).toBeUndefined()
})

it("opens the user's whole library for a new skill, although hidden folders can't be opened", () => {
  const library = join(homedir(), '.rezazevar/skills')
  expect(folderToOpen(join(library, 'weekly/SKILL.md'))).toBe(library)
  expect(folderToOpen(join(homedir(), '.rezazevar/other/a.txt'))).toBeUndefined()
})
