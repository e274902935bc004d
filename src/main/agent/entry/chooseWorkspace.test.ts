import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { AI_DECIDES } from '../../../shared/agent/events'
import { setDefaultWorkspacePath } from '../../workspace/folders/defaultWorkspace'
import { HumanDecisionManager } from '../task/questions/HumanDecisionManager'
import { StreamingManager } from '../task/stream/StreamingManager'
import { foldersNamedIn } from './namedFolders'
import { askForWorkspace, workspaceFromHints } from './chooseWorkspace'

let root = ''
const at = (...parts: string[]) => join(root, ...parts)
beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'folders-'))
  for (const folder of ['shop/node_modules/x', 'shop/src', 'My Project', 'web', 'usual'])
    await mkdir(at(folder), { recursive: true })
  await writeFile(at('shop', 'index.ts'), '')
  await writeFile(at('shop', 'package.json'), '{}')
  vi.stubEnv('QUORVEL_USER_DATA', at('.data'))
  await setDefaultWorkspacePath(at('usual'))
})
afterAll(() => rm(root, { recursive: true, force: true }))

test('finds the folders that a goal names, however they are written', () => {
  const named: [string, string[]][] = [
    [`在${at('shop')}里加一个页面`, [at('shop')]],
    [`打开 "${at('My Project')}"，再看 ${at('web')}。`, [at('My Project'), at('web')]],
    [`报错：${at('shop', 'index.ts')}:3:1`, []],
    [`修改 ${at('shop', 'index.ts')} 的标题`, [at('shop')]],
    [`Error at ${at('shop', 'node_modules', 'x')}`, [at('shop')]],
    [`在 ${at('newapp')} 新建项目`, []],
    [`整理 / 和 ~ 和 ${homedir()} 和 /etc 和 ~/.ssh`, []],
    [`看 https://example.com${at('shop')}`, []],
  ]
  for (const [goal, folders] of named) expect(foldersNamedIn(goal), goal).toEqual(folders)
})

test('the first hint that leads to a folder decides', () => {
  const hints = {
    goal: '加一个页面',
    earlierFiles: [],
    recentFolders: ['web', 'shop'].map((name) => ({ name, path: at(name) })),
  }
  const found = (changed: object) => workspaceFromHints({ ...hints, ...changed })
  expect(found({ workspacePath: at('web'), goal: `看 ${at('shop')}` })).toBe(at('web'))
  expect(found({ workspacePath: at('gone'), goal: `看 ${at('shop')}` })).toBe(at('shop'))
  expect(found({ goal: '给 shop 项目加一个页面' })).toBe(at('shop'))
  expect(found({ goal: '写一个 web 应用' })).toBe(at('usual'))
  expect(found({ goal: '刚才那个项目再加一个页面' })).toBe(at('web'))
  expect(found({ earlierFiles: [at('shop', 'src', 'index.ts'), at('gone', 'a')] })).toBe(at('shop'))
  expect(found({ earlierFiles: [at('web', 'a.md'), 'relative.md'] })).toBe(at('web'))
})

test.each([
  ['an offered path by its place', 'x', 1, 'My Project'],
  ['an offered path inside a sentence', 'USE web, please', undefined, 'web'],
  ['a typed path', 'shop', undefined, 'shop'],
  ['no opinion', AI_DECIDES, undefined, 'usual'],
])('an answer may be %s', async (_what, text, index, expected) => {
  const decisions = new HumanDecisionManager(new StreamingManager('t'), new AbortController().signal)
  const folders = ['web', 'My Project'].map((name) => ({ name, path: at(name) }))
  const answer = askForWorkspace(decisions, folders)
  const typed = text === AI_DECIDES ? text : text.replace(/web|shop/, (name) => at(name))
  expect(decisions.answer(typed, index)).toBe(true)
  expect(await answer).toBe(at(expected))
})
