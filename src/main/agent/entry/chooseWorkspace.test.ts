/*
 * Checks how a task gets its workspace: from folders named in the goal, from the folder chosen by
 * the user, or by asking. The tests share one tree of real folders under a temporary root, because
 * the expected results depend on which paths exist. The root also serves as the home folder, and
 * everything is removed at the end.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { AI_DECIDES } from '../../../shared/agent/decisionAnswer'
import { setDefaultWorkspacePath } from '../../workspace/folders/defaultWorkspace'
import { HumanDecisionManager } from '../task/questions/HumanDecisionManager'
import { StreamingManager } from '../task/stream/StreamingManager'
import { foldersNamedIn } from './foldersNamedIn'
import { askForWorkspace, workspaceOfRequest } from './chooseWorkspace'

let root = ''
/**
 * Reads `root` at the time of the call, so it gives useful paths only after `beforeAll` has begun
 * to fill it.
 */
const at = (...parts: string[]) => join(root, ...parts)
beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'folders-'))
  for (const folder of ['shop/node_modules/x', 'shop/src', 'My Project', 'web', 'usual'])
    await mkdir(at(folder), { recursive: true })
  await writeFile(at('shop', 'index.ts'), '')
  await writeFile(at('shop', 'package.json'), '{}')
  // The variables are replaced before `setDefaultWorkspacePath` runs, so whatever it or the tests
  // resolve through them stays inside the temporary root.
  vi.stubEnv('QUORVEL_USER_DATA', at('.data'))
  vi.stubEnv('HOME', root)
  vi.stubEnv('XDG_CONFIG_HOME', at('.config'))
  await setDefaultWorkspacePath(at('usual'))
})
afterAll(() => rm(root, { recursive: true, force: true }))

test('finds the folders that a goal mentions, in various notations', () => {
  // Pairs of a goal and the folders expected from it. A file stands for its folder, and a path
  // inside `node_modules` for the project around it. Nothing is expected from a file with a line
  // position, a folder that doesn't exist, a path within a web address, or places such as the
  // root, the home folder and `/etc`.
  const named: [string, string[]][] = [
    [`在${at('shop')}里加一个页面`, [at('shop')]],
    [`打开 "${at('My Project')}"，再看 ${at('web')}。`, [at('My Project'), at('web')]],
    [`报错：${at('shop', 'index.ts')}:3:1`, []],
    [`修改 ${at('shop', 'index.ts')} 的标题`, [at('shop')]],
    [`修复 ${at('shop', 'node_modules', 'x')} 里的 TypeError: x is not a function`, [at('shop')]],
    [`Fix the errors in ${at('shop')} and put a report into ${at('web')}`, [at('shop'), at('web')]],
    [`在 ${at('newapp')} 新建项目`, []],
    [`整理 / 和 ~ 和 ${homedir()} 和 /etc 和 ~/.ssh`, []],
    [`看 https://example.com${at('shop')}`, []],
  ]
  // The goal is passed as the message, so a failure shows which pair it belongs to.
  for (const [goal, folders] of named) expect(foldersNamedIn(goal), goal).toEqual(folders)
})

/**
 * `{}` stands for a folder that is filled in within the test. `test.each` reads this list while
 * tests are being collected, when `root` is still empty.
 */
const pasted = [
  `npm ERR! enoent open '{}/package.json'`,
  `Error: EACCES: permission denied, open '{}/app.log'
    at Object.openSync (node:fs:601:3)
    at log ({}/index.ts:3:1)`,
  `Error: Cannot find module 'x'
Require stack:
- {}/index.ts`,
  `{}/index.ts:3
const x = require('{}/gone')
          ^
ReferenceError: x is not defined`,
  `Traceback (most recent call last):
  File "{}/app.py", line 3, in <module>`,
  `2026-01-02 10:00:00,120 writing to {}/app.log`,
  `Jan  2 10:00:00 host app[12]: rotated {}/app.log`,
  `nginx: [emerg] open() "{}/error.log" failed (13: Permission denied)`,
  `cat: {}/x: 没有那个文件或目录`,
  `mei@laptop:{}$ npm start`,
  `java.io.FileNotFoundException: {}/x (Is a directory)`,
  `\`\`\`
cd {}
\`\`\``,
]

test.each(pasted)('ignores folders in pasted program output: %s', (text) => {
  const error = text.replaceAll('{}', at('web'))
  expect(foldersNamedIn(error)).toEqual([])
  // The same output now stands between two sentences of the user. The folders before and after it
  // must be found, and `web`, which occurs only in the output, must not.
  expect(foldersNamedIn(`修复 ${at('shop')} 的问题：\n${error}\n结果写到 ${at('usual')}`)).toEqual([
    at('shop'),
    at('usual'),
  ])
})

test('uses the chosen folder, or else a path in the goal, but never a folder’s bare name', () => {
  expect(workspaceOfRequest(`看 ${at('shop')}`, at('web'))).toBe(at('web'))
  // A chosen folder that doesn't exist gives way to the path in the goal.
  expect(workspaceOfRequest(`看 ${at('shop')}`, at('gone'))).toBe(at('shop'))
  for (const goal of ['给 shop 项目加一个页面', '刚才那个项目再加一个页面', '写一个 web 应用'])
    expect(workspaceOfRequest(goal)).toBeUndefined()
})

// Indexes count from 0, so 1 picks the second folder, and the text `x` beside it has no effect.
// Names become full paths inside the test, as `root` isn't known yet when this table is read.
test.each([
  ['the index of an offered path', 'x', 1, 'My Project'],
  ['an offered path inside a sentence', 'USE web, please', undefined, 'web'],
  ['a typed path', 'shop', undefined, 'shop'],
  ['left to the agent', AI_DECIDES, undefined, 'Documents'],
])('an answer may be %s', async (_what, text, index, expected) => {
  const decisions = new HumanDecisionManager(new StreamingManager('t'), new AbortController().signal)
  const folders = ['web', 'My Project'].map((name) => ({ name, path: at(name) }))
  // Not awaited yet: the promise needs the answer given below, so awaiting it here would block the
  // test.
  const answer = askForWorkspace(decisions, folders)
  // `AI_DECIDES` is passed on untouched, since it has to arrive exactly as defined.
  const typed = text === AI_DECIDES ? text : text.replace(/web|shop/, (name) => at(name))
  // `true` shows that the question was already open right after the call and took the answer.
  expect(decisions.answer(typed, index)).toBe(true)
  expect(await answer).toBe(at(expected))
})

test('the question says that the chosen folder no longer exists', async () => {
  const decisions = new HumanDecisionManager(new StreamingManager('t'), new AbortController().signal)
  // The spy records the call and still runs the real method, so the answer below can settle the
  // question.
  const asked = vi.spyOn(decisions, 'requestDecision')
  const answer = askForWorkspace(decisions, [], at('gone'))
  decisions.answer(AI_DECIDES)
  await answer
  expect(asked.mock.calls[0]![0].question).toContain(`文件夹不存在：${at('gone')}`)
})

test('an unattended task whose folder no longer exists doesn’t use another one', async () => {
  const { signal } = new AbortController()
  const decisions = new HumanDecisionManager(new StreamingManager('t'), signal, { isUnattended: true })
  // No answer is given here, so an unattended task has to settle by itself. Without a chosen
  // folder it gets `Documents`; with one that is gone it gets undefined, not a substitute.
  expect(await askForWorkspace(decisions, [])).toBe(at('Documents'))
  expect(await askForWorkspace(decisions, [], at('gone'))).toBeUndefined()
})
