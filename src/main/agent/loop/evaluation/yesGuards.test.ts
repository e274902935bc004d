import { expect, it } from 'vitest'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import type { Work } from '../closing/Work'
import { yesGuards } from './yesGuards'

const record = (name: string, args: object, changedFiles?: string[]): ToolExecutionRecord => ({
  name,
  args: { ...args },
  result: '',
  success: true,
  duration: 1,
  timestamp: 1,
  changedFiles,
})
const write = (path: string) => record('file-write', { path }, [`/w/${path}`])
const shell = (command: string) => record('shell-exec', { command })

async function objections(
  text: string,
  records: ToolExecutionRecord[],
  targetFiles?: string[],
): Promise<string[]> {
  const work: Work = {
    goal: '做一个网页',
    mayEndInWords: false,
    workspacePath: '/w',
    plan: [{ description: '一步', status: 'running', targetFiles }],
    records,
    deeds: records.filter(({ name }) => name !== 'file-read'),
    isDeclined: false,
    hasFailedLast: false,
    hasWritten: false,
    hasTold: true,
    titleOf: ({ name }) => name,
  }
  const found = await Promise.all(yesGuards.map((guard) => guard(text, work)))
  return found.flatMap((objection) => objection?.once ?? [])
}

it.each<[string, string, ToolExecutionRecord[], string[], string[]?]>([
  ['what was written and read again', '已修改 App.vue', [write('src/App.vue'), record('file-read', {})], []],
  ['what was written and run', '已修改 a.ts', [write('a.ts'), shell('npm test')], []],
  ['what nobody looked at again', '已修改 a.ts', [write('a.ts')], ['not-verified']],
  ['what was never written', '已修改 a.ts 和 b.ts', [write('a.ts'), shell('npm test')], ['planned-files']],
  [
    'a plan with more files',
    '已修改 a.ts',
    [write('a.ts'), shell('npm test')],
    ['planned-files'],
    ['src/c.ts'],
  ],
  ['code that was only searched', '全部完成', [write('a.ts'), shell('grep x a.ts')], ['smoke-check']],
  ['a text that was only searched', '全部完成', [write('a.md'), shell('grep x a.md')], []],
  ['code that was run once', '全部完成', [write('a.ts'), shell('node -e "1"'), shell('ls')], []],
])('a YES for %s', async (_case, text, records, expected, targets) => {
  expect(await objections(text, records, targets)).toEqual(expected)
})
