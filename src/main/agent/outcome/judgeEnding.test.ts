/*
 * Checks `judgeEnding` with a table of cases, each with a few facts and the ending they must lead
 * to. The records are built from the small calls below, whose order matters: a closing call counts
 * only if no successful action follows it. Facts that a case leaves out are filled in by the test
 * body at the end.
 */
import { expect, test } from 'vitest'
import type { TurnEnding } from '../../../shared/agent/ending'
import type { Requirement, ToolExecutionRecord } from '../../../shared/agent/work'
import { judgeEnding, notAllowed, type TurnFacts } from './judgeEnding'

const call = (name: string, more: Partial<ToolExecutionRecord> = {}): ToolExecutionRecord => ({
  name,
  args: {},
  result: '',
  success: true,
  duration: 0,
  timestamp: 0,
  ...more,
})
/**
 * Names a file, so it counts as work only while `hasChanged` is true; an edit that was taken back
 * therefore doesn't make the turn 'done'.
 */
const edit = call('replace-in-file', { changedFiles: ['/w/a.js'] })
/**
 * Has no files, so it counts as something that was run, even if nothing has changed.
 */
const run = call('shell-exec')
/**
 * `ran` makes this failure count when the last action is judged; a failed call without it would be
 * passed over.
 */
const failed = call('shell-exec', { success: false, ran: 'seen' })
const look = call('file-read', { isLook: true })
/**
 * Neither successful nor run, so it is no action and no failed command. It matters only if the
 * turn has no successful action at all.
 */
const refused = call('file-delete', { success: false, isDeclined: true })
const complete = call('task_complete')
const answered = call('no_action_needed')
const incomplete = (args: Record<string, unknown>) => call('task_incomplete', { args })
const asks = incomplete({ need: '服务器的密码是什么？' })
/**
 * Has no `reason` and no `need` by default; a case adds them where the wording or the question is
 * tested.
 */
const requirement = (status: Requirement['status'], more: Partial<Requirement> = {}): Requirement => ({
  title: '页面',
  description: '',
  priority: 'high',
  dependencies: [],
  status,
  ...more,
})

const waiting: TurnEnding = { kind: 'waiting', need: '服务器的密码是什么？' }
const unfinished = (...reasons: string[]): TurnEnding => ({ kind: 'unfinished', reasons })

// The cases follow an order of precedence: a question to the user comes first, then reasons for
// unfinished work, then doubts, then a refusal, and only then the choice between 'done' and
// 'answered'. For example, a plan with one failed requirement that has a `need` is 'waiting',
// although the model called the work complete. Texts are expected in one line, and of a
// requirement's reason only the first line remains, so '没有接口\n详情' becomes '没有接口'.
test.each<[string, Partial<TurnFacts>, TurnEnding]>([
  ['a change that the model calls complete', { records: [edit, complete] }, { kind: 'done' }],
  ['a command that was to be run', { records: [run, complete] }, { kind: 'done' }],
  ['a change, closed as an answer', { records: [edit, answered] }, { kind: 'done' }],
  ['a command that only served the answer', { records: [run, answered] }, { kind: 'answered' }],
  ['a false claim without any call', { records: [complete] }, { kind: 'answered' }],
  ['a false claim after only reading', { records: [look, complete] }, { kind: 'answered' }],
  ['an edit that was taken back', { records: [edit, complete], hasChanged: false }, { kind: 'answered' }],
  ['a failed command at the end', { records: [edit, failed, complete] }, { kind: 'answered' }],
  [
    'a failed command whose output went through a pipe',
    { records: [edit, { ...run, hidesFailure: true }, complete] },
    { kind: 'answered' },
  ],
  ['a failed command, then a repair', { records: [failed, edit, complete] }, { kind: 'done' }],
  [
    'a failed command, then passing checks',
    { records: [edit, failed, complete], hasPassedChecks: true },
    { kind: 'done' },
  ],
  [
    'a file that cannot be read',
    { records: [edit, complete], doubts: ['a.js 有\n语法错误'] },
    { kind: 'answered', doubts: ['a.js 有 语法错误'] },
  ],
  ['an answer', { records: [answered] }, { kind: 'answered' }],
  ['words alone', { records: [] }, { kind: 'answered' }],
  ['a change that the model never called complete', { records: [edit] }, { kind: 'answered' }],
  ['a change after the last declaration', { records: [edit, complete, edit] }, { kind: 'answered' }],
  ['a question to the user', { records: [edit, asks] }, waiting],
  ['an answer while a question is open', { records: [asks, answered] }, waiting],
  ['work that went on after the question', { records: [asks, edit, complete] }, { kind: 'done' }],
  [
    'work that the model declares incomplete',
    { records: [edit, incomplete({ tasks: [{ task: '发布', why: '没有网络' }, '测试'] })] },
    unfinished('发布：没有网络', '测试'),
  ],
  ['work given up without a reason', { records: [incomplete({})] }, unfinished('模型说还没有做完')],
  [
    'a failed change that the model has not mentioned',
    { records: [edit, complete], faults: ['readme.md 没有改成'] },
    unfinished('readme.md 没有改成'),
  ],
  ['a limit', { records: [edit], stop: '已达到 5 轮的上限' }, unfinished('已达到 5 轮的上限')],
  ['a call that the user has refused', { records: [refused, complete] }, unfinished(notAllowed)],
  [
    'an answer after the user has refused a read',
    { records: [{ ...refused, isLook: true }, answered] },
    { kind: 'answered' },
  ],
  ['a refusal that the work did not need', { records: [refused, edit, complete] }, { kind: 'done' }],
  [
    'a plan whose requirements were all accepted',
    { records: [run, complete, answered], requirements: [requirement('done')] },
    { kind: 'done' },
  ],
  [
    'a plan with a skipped requirement',
    {
      records: [edit, complete],
      requirements: [requirement('done'), requirement('failed', { title: '登录', reason: '没有接口\n详情' })],
    },
    unfinished('登录：没有接口'),
  ],
  [
    'a plan that needs the user',
    {
      records: [edit, complete],
      requirements: [requirement('failed', { need: waiting.need }), requirement('done')],
    },
    waiting,
  ],
])('%s', (_case, facts, ending) => {
  const { records = [], latest = records } = facts
  // Derived from the records to keep the cases short: a call with `changedFiles` is taken as a
  // lasting change.
  const hasChanged = latest.some(({ changedFiles }) => changedFiles)
  const others = { requirements: [], faults: [], doubts: [], hasPassedChecks: false }
  // `facts` comes last so that a case can override the derived values, as the edit that was taken
  // back does with `hasChanged: false`.
  expect(judgeEnding({ ...others, records, hasChanged, ...facts })).toEqual(ending)
})
