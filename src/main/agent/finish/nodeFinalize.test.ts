import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { changeFile } from '../../workspace/history/changeFile'
import { initFileBackupService } from '../../workspace/history/FileBackupService'
import { type AgentState, emptyState } from '../task/state/AgentState'
import { contextOf } from '../testAgent'
import { cleanupMisplacedFiles } from './misplaced/cleanupMisplacedFiles'
import { nodeFinalize } from './nodeFinalize'

let folder: string
beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'finalize-')))
  initFileBackupService(folder)
})
afterEach(() => rmSync(folder, { recursive: true }))

const at = (name: string) => join(folder, name)
const text = (name: string) => readFileSync(at(name), 'utf8')
function put(files: Record<string, string>) {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(at(name)), { recursive: true })
    writeFileSync(at(name), content)
  }
}
const wrote = (name: string, isNew = true): ToolExecutionRecord => ({
  name: 'file-write',
  args: { path: name },
  result: '',
  success: true,
  duration: 1,
  timestamp: 1,
  changedFiles: [at(name)],
  ...(isNew && { beforeContent: null }),
})
const finalize = async (state: Partial<AgentState>) => {
  const { context, lines } = contextOf()
  const update = await nodeFinalize(
    { ...emptyState(), taskId: 't', workspacePath: folder, ...state },
    context,
  )
  return { update, lines }
}
const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8' })
const putIntoRepository = (files: Record<string, string>) => {
  git('init', '-q')
  git('config', 'user.name', 'Mei')
  git('config', 'user.email', 'mei@example.com')
  put(files)
  git('add', '.')
  git('commit', '-qm', 'first')
}

it('commits just what the task has changed, once it was checked', async () => {
  putIntoRepository({ 'src/a.ts': '1', 'staged.ts': '1', '.gitignore': '*.log', 'old.ts': 'an old file' })
  put({ 'src/a.ts': '2', 'staged.ts': 'by the user', 'new [1].ts': '1', 'build.log': '' })
  rmSync(at('old.ts'))
  git('add', 'staged.ts')
  const toolExecutions = ['src/a.ts', 'new [1].ts', 'build.log', 'old.ts', 'gone.ts'].map((name) =>
    wrote(name),
  )

  await finalize({ goal: '改好 key=sk-abcdefgh12345', toolExecutions })
  expect(git('log', '--format=%s')).toBe('first\n')
  const { lines } = await finalize({
    goal: '改好 sk-abcdefgh12345',
    toolExecutions,
    overallStatus: 'deploy-ready',
  })
  expect(lines).toContain(
    '🔖 验证器闭环：已自动提交 3 个文件的改动（auto: 改好 sk-***）。未执行 push，如需推送请告知。',
  )
  expect(git('show', '--format=', '--name-only').trim().split('\n')).toHaveLength(3)
  expect(git('diff', '--cached', '--name-only')).toBe('staged.ts\n')
})

it('commits a renamed file under both names, and leaves nothing staged when a commit fails', async () => {
  const state = { goal: '改名', overallStatus: 'deploy-ready' as const }
  putIntoRepository({ 'src/a.ts': '1' })
  git('mv', 'src/a.ts', 'src/b.ts')
  await finalize({ ...state, toolExecutions: [wrote('src/a.ts'), wrote('src/b.ts')] })
  expect(git('show', '--format=', '--name-status')).toBe('R100\tsrc/a.ts\tsrc/b.ts\n')
  put({ '.git/hooks/pre-commit': '#!/bin/sh\nexit 1\n', 'src/b.ts': '3', 'src/c.ts': '1' })
  chmodSync(at('.git/hooks/pre-commit'), 0o755)
  const { lines } = await finalize({ ...state, toolExecutions: [wrote('src/b.ts'), wrote('src/c.ts')] })
  expect(lines.join()).toContain('自动 Git 提交失败')
  expect(git('diff', '--cached', '--name-only')).toBe('')
})

it('takes no task for done whose model claims a file that nothing has written', async () => {
  put({ 'a.ts': '1' })
  const messages = [{ role: 'assistant' as const, content: '已修改 a.ts 和 theme.ts，全部完成。' }]
  const state = { goal: '换个颜色', messages, toolExecutions: [{ ...wrote('a.ts'), timestamp: Date.now() }] }
  const { update, lines } = await finalize(state)
  expect(update.status).toBe('failed')
  expect(update.finalResult).toContain('总结声称修改 theme.ts，')
  expect(lines.at(-1)).toContain('theme.ts')
})

it('lists what was made, with how much of it', async () => {
  put({ 'a.ts': 'one\ntwo\nthree\n' })
  const place = { taskId: 't', workspacePath: folder }
  await changeFile(at('a.ts'), place, () => ({ text: 'one\n2\nthree\n' }))
  await changeFile(at('a.ts'), place, () => ({ text: 'one\n2\nthree\nfour\n' }))
  const { update } = await finalize({ toolExecutions: [wrote('a.ts', false)] })
  expect(update.generatedFiles).toMatchObject([{ changeType: 'modified', addedLines: 2, removedLines: 1 }])
})

it('puts new files that belong into the sources there, and leaves all that may be meant so', async () => {
  put({
    'src/utils.py': 'old',
    'utils.py': 'new',
    'src/same.py': 'same',
    'tmp1/same.py': 'same',
    'src/index.js': 'app',
    'server/index.js': 'server',
    'src/edited.py': 'a',
    'edited.py': 'b',
    'src/a/twice.py': 'a',
    'lib/twice.py': 'b',
    'twice.py': 'c',
    'src/both.py': 'a',
    'both.py': 'b',
    'src/format.py': 'a',
    'tools/format.py': 'b',
  })
  const created = [
    'utils.py',
    'tmp1/same.py',
    'server/index.js',
    'twice.py',
    'both.py',
    'src/both.py',
    'tools/format.py',
  ]
  const toolExecutions = [...created.map((name) => wrote(name)), wrote('edited.py', false)]
  const report = await cleanupMisplacedFiles({
    goal: '写 tools/format.py',
    workspacePath: folder,
    toolExecutions,
  })
  expect(report).toMatchObject({
    removed: [at('tmp1/same.py')],
    moved: [{ from: at('utils.py'), to: at('src/utils.py') }],
    suspected: ['twice.py', 'both.py', 'edited.py'].map((name) => ({ written: at(name) })),
  })
  expect(text('src/utils.py')).toBe('new')
  expect(readFileSync(report.moved[0]!.backup!, 'utf8')).toBe('old')
  expect(existsSync(at('tmp1'))).toBe(false)
  for (const name of ['server/index.js', 'edited.py', 'both.py', 'tools/format.py'])
    expect(existsSync(at(name))).toBe(true)
})
