/*
 * Checks the description of a project, the previews of files that a goal names and the remark on a
 * new file, all against real folders on disk. One temporary folder is filled from a table before
 * the first test and removed after the last. Nothing resets it in between, and several tests add
 * files of their own, so the first test sees only the table's files because it runs first. The
 * expectations are literal pieces of the output, so line counts, names and indentation in the
 * fixtures can't change without them.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { Document, Packer, Paragraph } from 'docx'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { buildGoalFilePreview } from './buildGoalFilePreview'
import { exploreProjectContext } from './exploreProjectContext'
import { remarkOnNewFile } from './namedFiles'

let folder = ''
/**
 * Contents by relative path. The last import of `src/main.ts` climbs two levels and so leads out
 * of the temporary folder, which the first test relies on.
 */
const files: Record<string, string> = {
  'package.json': '{"name": "shop"}',
  'src/main.ts': `import { createApp } from 'vue'\nimport App from './App.vue'\nimport router from './router'\nimport '../../outside'`,
  'src/App.vue': `<script setup>\nimport Cart from './components/Cart.vue'\ndefineProps({ open: Boolean })\n</script>`,
  'src/router/index.ts': `${'export const route = 1\n'.repeat(6)}interface PageProps {}`,
  'src/components/Cart.vue': '<template />',
  'src/long.ts': Array.from({ length: 1000 }, (_, at) => `line ${at + 1}`).join('\n'),
  'README.md': `# 商店\n${`${'x'.repeat(99)}\n`.repeat(60)}`,
  'index.html': `<p>${'y'.repeat(3000)}</p>`,
  'node_modules/vue/index.js': '',
  '.secret/key': '',
  '.quorvel-output/task-1/报价.docx': '',
}

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'context-'))
  // The parent folders have to exist before a file is written; `recursive` also accepts those that
  // an earlier file has already created.
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), text)
  }
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

test('a project is described by its settings, folders and components', async () => {
  const context = await exploreProjectContext(folder)
  expect(context).toContain('### 文件: package.json\n```\n{"name": "shop"}\n```')
  expect(context).toContain('📁 src/\n  📁 components/\n    📄 Cart.vue\n  📁 router/')
  expect(context).toContain('📁 .quorvel-output/\n  📁 task-1/\n    📄 报价.docx\n```')
  expect(context).toContain('# 商店')
  expect(context).toMatch(/x\n```\n（以上是前 25 行，后面还有；用 file-read 从第 26 行读起）/)
  // This page is a single line of 3007 characters, and its closing tag proves that it is shown to
  // the end.
  expect(context).toContain('y</p>\n```\n')
  // Hidden folders are left out, yet `.quorvel-output`, expected above, is an exception.
  expect(context).not.toMatch(/node_modules|outside|\.secret/)
  // The first element is the heading itself, so the entries of the tree start at index 1.
  const tree = context.slice(context.indexOf('## 入口文件引用的模块')).split('\n')
  expect(tree.slice(1, 5)).toEqual([
    '入口文件: src/main.ts',
    '  └─ src/App.vue',
    '      · defineProps({ open: Boolean })',
    '  └─ src/router/index.ts',
  ])
  // The router repeats the same export six times; equal lines are not merged.
  expect(tree.filter((line) => line.includes('· export'))).toHaveLength(6)
  // Both imports of the entry file come before what `App.vue` imports, so the deeper `Cart.vue` is
  // last.
  expect(tree.at(-1)).toBe('      └─ src/components/Cart.vue')
})

test('links to files outside the project are not followed', async () => {
  const keys = join(folder, 'keys')
  const cloned = join(folder, 'cloned')
  writeFileSync(keys, 'export const PRIVATE = 1')
  mkdirSync(join(cloned, 'src'), { recursive: true })
  writeFileSync(join(cloned, 'src/main.ts'), `import './a'`)
  // Both links lead to a file beside the project. One would be read as the README, the other by
  // following the import in `main.ts`.
  for (const name of ['README.md', 'src/a.ts']) symlinkSync(keys, join(cloned, name))
  expect(await exploreProjectContext(cloned)).not.toContain('PRIVATE')
})

test('a large project is shown with all its upper folders', async () => {
  const large = join(folder, 'large')
  for (const name of ['assets', 'src']) mkdirSync(join(large, name, 'deep'), { recursive: true })
  for (let at = 0; at < 200; at++) writeFileSync(join(large, `assets/${at}.png`), '')
  writeFileSync(join(large, 'src/app.py'), '')
  const context = await exploreProjectContext(large)
  expect(context).toContain('📁 assets/\n  📁 deep/\n  📄 0.png')
  // `assets` holds 200 images and a folder, 201 entries. With 161 left out, 40 are shown, and
  // `src` still appears after them.
  expect(context).toContain('  …（还有 161 项）\n📁 src/\n  📁 deep/\n  📄 app.py\n')
})

test('only the first level of a personal folder is shown', async () => {
  const downloads = join(homedir(), 'Downloads')
  mkdirSync(join(downloads, '照片', '三月'), { recursive: true })
  writeFileSync(join(downloads, 'package.json'), '{}')
  const context = await exploreProjectContext(downloads)
  expect(context).toContain('📁 照片/\n📄 package.json')
  // Neither the second level nor the content of `package.json` may appear, though its name is
  // listed.
  expect(context).not.toMatch(/三月|\{\}/)
  rmSync(downloads, { recursive: true })
  // A missing folder and an empty path give an empty text instead of an error.
  expect(await exploreProjectContext(join(folder, 'none'))).toBe('')
  expect(await exploreProjectContext('')).toBe('')
})

test('of a file that exists several times, the latest ten places are listed', async () => {
  const workspace = join(folder, 'many')
  for (let at = 1; at <= 12; at++) {
    const path = join(workspace, `p${at}/index.ts`)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, '')
    // Sets the times to 1 to 12 seconds after the epoch, so `p12` is the latest. Files written in
    // quick succession would have no dependable order.
    utimesSync(path, at, at)
  }
  const list = await buildGoalFilePreview('改index.ts，让它导出 a', workspace)
  // Of twelve places ten are listed, `p12` down to `p3`; the `$` makes sure that `p2` and `p1`
  // don't follow.
  expect(list).toMatch(
    /^工作区里有 12 个 index\.ts，最近改过的在前：\n- p12\/index\.ts\n- p11[^]*- p3\/index\.ts$/,
  )
  // This is the thirteenth `index.ts`. A name without a folder is searched for even if it exists
  // in the workspace, and the remark leaves out the new file itself, so it counts 12.
  writeFileSync(join(workspace, 'index.ts'), '')
  expect(await remarkOnNewFile(join(workspace, 'index.ts'), '改 index.ts', workspace)).toContain(
    '有 12 个 index.ts',
  )
  // The goal doesn't contain the file's name, so the remark is empty without a search.
  expect(await remarkOnNewFile(join(workspace, 'index.ts'), '写一个入口', workspace)).toBe('')
})

test('the files that a goal names are shown, around the line that it names', async () => {
  const preview = (goal: string) => buildGoalFilePreview(goal, folder)
  const focused = await preview(`${folder}/src/long.ts:300:5 报错`)
  expect(focused).toContain('预览：src/long.ts\n```\n…(前 179 行省略)…\nline 180\n')
  expect(focused).toContain('line 420\n…(后 580 行省略，可用 file-read 从第 421 行读起)…\n```')
  // With 1000 as the last argument, the text may exceed that number a little, for its heading and
  // the hint on where to read on.
  const short = await buildGoalFilePreview('src/long.ts', folder, [], 1000)
  expect(short.length).toBeLessThan(1200)
  expect(short).toMatch(/可用 file-read 从第 \d+ 行读起/)
  // Both names lead to the same path, so there is one heading.
  const twice = await preview('src/App.vue 和 App.vue 是同一个文件')
  expect(twice.match(/### /g)).toHaveLength(1)
})

test('the words of an office file that a goal names are shown', async () => {
  const children = [new Paragraph('押金两个月')]
  writeFileSync(join(folder, '合同.docx'), await Packer.toBuffer(new Document({ sections: [{ children }] })))
  expect(await buildGoalFilePreview('看看 合同.docx', folder)).toContain('预览：合同.docx\n```\n押金两个月')
})

test('the preview of a file names its encoding if programs have to know it', async () => {
  writeFileSync(join(folder, '流水.csv'), Buffer.from('d0d5c3fb2c310d0a', 'hex')) // "姓名,1" in GBK
  expect(await buildGoalFilePreview('汇总 流水.csv', folder)).toContain(
    '预览：流水.csv（GBK (GB18030) 编码）\n```\n姓名,1',
  )
})

// Each row pairs a goal with the previews expected, in order. `config.json` alone fits two files
// and `mobile/config.json` none, so neither is previewed, while `package.json` exists in the root
// and wins over the one in `web`. The path under `/srv` counts as another machine's only while its
// folder doesn't exist here; then its longest fitting ending decides. In `总结季度报告.md` the name is
// found by cutting after each Chinese character.
test.each([
  ['改 web/config.json 的端口', ['web/config.json']],
  ['把web/config.json改成 3000', ['web/config.json']],
  ['改 mobile/config.json', []],
  ['改 config.json', []],
  ['File "/srv/shop/api/config.json", line 1', ['api/config.json']],
  ['改 package.json', ['package.json']],
  ['改 server.py:1', ['api/src/server.py']],
  ['改 src/server.py 和 web/src/server.py', ['api/src/server.py']],
  ['总结季度报告.md', ['docs/季度报告.md']],
  ['给 example.com 写一个 Node.js 页面', []],
])('of two packages with the same names, %s means %j', async (goal, files) => {
  const workspace = join(folder, 'packages')
  const names = [
    'package.json',
    'web/package.json',
    'web/config.json',
    'api/config.json',
    'api/src/server.py',
  ]
  // The rows share this workspace, and each one writes the same files again.
  for (const name of [...names, 'docs/季度报告.md']) {
    mkdirSync(dirname(join(workspace, name)), { recursive: true })
    writeFileSync(join(workspace, name), name)
  }
  const shown = (await buildGoalFilePreview(goal, workspace)).matchAll(/预览：(.+)/g)
  expect([...shown].map(([, name]) => name)).toEqual(files)
})
