/*
 * Runs `prepareRequest` against a real temporary folder tree, with a scripted provider in place of
 * a model and a simulated user in place of a person. `scene` builds the run and collects the
 * questions put to the user, while `after` builds the state a finished round leaves behind, with
 * refused paths as records. Each test feeds that state in, often feeds the returned state in
 * again, and looks at the last message and at the questions. Where nothing should happen, the
 * check is `toBe`: the very same state object must come back, not an equal copy.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { homeFolder, userDataFolder } from '../../../base/program/appFolders'
import { startCallMemory } from '../../calls/CallMemory'
import type { LLMMessage } from '../../../models/request/types'
import { textOf } from '../../../models/request/messageContent'
import { locatingCommand } from '../../prompts/corrections/jsonErrorMessage'
import { runInTask } from '../../task/runningTasks'
import { StreamingManager } from '../../task/stream/StreamingManager'
import { emptyState } from '../../task/state/AgentState'
import { scriptedProvider } from '../../testAgent'
import { type LoopRun, withOpenFolders } from '../LoopRun'
import { type LoopState, newLoopState } from '../LoopState'
import { prepareRequest } from './prepareRequest'

/**
 * Stays empty until `beforeAll` has run, so `place` gives usable paths only inside hooks and test
 * bodies. The `test.each` tables are evaluated earlier, which is why they hold no paths.
 */
let home = ''
const place = (...names: string[]) => join(home, ...names)
beforeAll(() => {
  home = mkdtempSync(join(tmpdir(), 'orient-'))
  for (const name of ['shop/src', 'work', 'notes']) mkdirSync(place(name), { recursive: true })
  // The escape puts a raw control character into the file, at offset 11: `{"name": "` takes
  // offsets 0 to 9 and `a` takes 10. The JSON test below reports this position.
  writeFileSync(place('shop/package.json'), '{"name": "a\u0001b"}')
})
afterAll(() => rmSync(home, { recursive: true, force: true }))

/** A run with a simulated user who answers every question in the same way. */
function scene(workspacePath: string, choiceIndex = -1) {
  const llmProvider = scriptedProvider()
  const asked: string[] = []
  const requestDecision = async ({ question }: { question: string }) => {
    // Keeps only the second line of the question. The tests compare it with a bare path, so the
    // path must stand alone on that line.
    asked.push(question.split('\n')[1] ?? '')
    // 0 allows and 1 refuses. The default of -1 stands for a user who never answers, and is the
    // only value reported as timed out.
    return { choiceIndex, timedOut: choiceIndex < 0 }
  }
  // The double cast hides that only these four members exist. Code under test that starts to use
  // another member of the run finds undefined here, so add it to this object.
  const run = {
    llmProvider,
    stream: new StreamingManager('t'),
    decisionMgr: { requestDecision },
    task: { ...emptyState(), workspacePath },
  } as unknown as LoopRun
  return { run, asked, requests: llmProvider.asked }
}

async function after(messages: LLMMessage[], refusedPaths: string[] = []): Promise<LoopState> {
  const state = newLoopState([], await startCallMemory(''))
  const records = refusedPaths.map(refusedAt)
  // The assistant message comes first, so tool messages passed in follow it as they would after a
  // real round.
  return { ...state, round: 1, messages: [{ role: 'assistant', content: '' }, ...messages], records }
}
const refusedAt = (refusedPath: string): ToolExecutionRecord => {
  return { name: 'file-read', args: {}, result: '', success: false, duration: 1, timestamp: 1, refusedPath }
}

test.each([
  ['allows it', 0, true, '用户允许'],
  ['refuses it', 1, false, '用户没有允许'],
])(
  'asks the user before using a folder outside the workspace: the user %s',
  async (_case, choice, isOpen, told) => {
    const { run, asked, requests } = scene(place('work'), choice)
    // Two files at different depths of one project must lead to a single question about their
    // common root, `shop`.
    const paths = [place('shop/src/a.ts'), place('shop/package.json')]
    const state = await prepareRequest(await after([], paths), run)
    expect(asked).toEqual([place('shop')])
    expect(textOf(state.messages.at(-1)!)).toContain(told)
    expect(withOpenFolders(run, state).task.allowedPaths).toEqual(isOpen ? [place('shop')] : [])
    // Access to a folder does not move the working folder there.
    expect(state.memory.currentCwd).toBeUndefined()

    // A further refused file in the same folder brings no new question, whether the user has
    // allowed or refused it.
    const again = { ...state, records: [...state.records, refusedAt(place('shop/b.ts'))] }
    expect(await prepareRequest(again, run)).toBe(again)
    // The next run starts with a fresh state and fresh memory. Only `toolExecutions` carries the
    // first run's records over, so the user's answer has to be found there.
    const nextRun = { ...run, task: { ...run.task, toolExecutions: state.records } }
    const next = await after([], paths)
    expect(await prepareRequest(next, nextRun)).toBe(next)
    // One question in all three passes, and the model was not consulted for any of it.
    expect([asked.length, requests.length]).toEqual([1, 0])
  },
)

test('a question that nobody answered is asked again when a later call needs the folder', async () => {
  const { run, asked } = scene(place('work'))
  const first = await prepareRequest(await after([], [place('notes/a.txt')]), run)
  // Nothing new was refused since the first pass, so silence alone does not make the question come
  // back.
  const next = await prepareRequest(first, run)
  expect(asked).toHaveLength(1)
  expect(textOf(next.messages.at(-1)!)).toContain('没有人回答')
  // A new refusal in the same folder does bring it back. This is where no answer differs from a
  // refusal, which settles the matter.
  await prepareRequest({ ...next, records: [...next.records, refusedAt(place('notes/b.txt'))] }, run)
  expect(asked).toEqual([place('notes'), place('notes')])
})

test('asks once for each folder, including new ones, but not for system folders', async () => {
  const { run, asked } = scene(place('work'), 0)
  // The first two paths bring no question. `new` does not exist on disk, yet it is asked for by
  // its top folder, and the questions keep the order of the refusals.
  const outside = ['/etc/hosts', '/workspace/src/a.ts', place('notes/a.md'), place('new/src/a.ts')]
  const state = await prepareRequest(await after([], outside), run)
  expect(asked).toEqual([place('notes'), place('new')])
  expect(withOpenFolders(run, state).task.allowedPaths).toEqual(asked)
})

test.each([
  ['allows it', 0, '读取和修改'],
  ['refuses it', 1, '没有允许'],
])(
  'asks the user before opening a path that the sandbox has blocked: the user %s',
  async (_case, choice, expected) => {
    const { run, asked } = scene(place('work'), choice)
    const blocked = (path: string) => ({ ...refusedAt(path), isBlocked: true })
    const settings = join(homeFolder(), '.toolrc')
    await runInTask({ taskId: 't' }, async ({ permissions }) => {
      const here = { ...run, task: { ...run.task, taskId: 't' } }
      // The same blocked path twice gives one question, and the path in the program's own data
      // folder gives none.
      const records = [blocked(settings), blocked(settings), blocked(join(userDataFolder(), 'secrets.key'))]
      const state = await prepareRequest({ ...(await after([])), records }, here)
      expect(asked).toEqual([settings])
      expect(textOf(state.messages.at(-1)!)).toContain(expected)
      // Consent for a blocked path is recorded in the task's permissions, as the path itself
      // rather than its folder. The list of open folders stays empty, as the next check shows.
      expect(permissions.changes).toEqual(choice === 0 ? asked : [])
      expect(withOpenFolders(here, state).task.allowedPaths).toEqual([])
    })
  },
)

test('an invalid JSON file is explained once for each place, and a valid one never', async () => {
  const { run } = scene(place('shop'))
  // The message names the file without a folder, so the full path in the hint has to come from the
  // workspace.
  const error = (position: number): LLMMessage => ({
    role: 'tool',
    content: `npm error JSON.parse Invalid package.json: Bad control character in string at position ${position}`,
  })
  const first = await prepareRequest(await after([error(11)]), run)
  const hint = textOf(first.messages.at(-1)!)
  expect(hint).toContain(`${place('shop/package.json')} 不是有效的 JSON，出错位置在第 11 个字符附近`)
  expect(await prepareRequest(first, run)).toBe(first)
  // Only the position in the message is new, as the file on disk is unchanged. A different
  // position counts as a different place and is explained again.
  const second = await prepareRequest({ ...first, messages: [...first.messages, error(12)] }, run)
  expect(textOf(second.messages.at(-1)!)).toContain('第 12 个字符')
  writeFileSync(place('shop/package.json'), '{}')
  // Position 13 has not been explained yet, so only the content on disk, now valid, can be what
  // prevents a hint.
  const mended = await after([error(13)])
  expect(await prepareRequest(mended, run)).toBe(mended)
})

test.skipIf(process.platform === 'win32')(
  'the command shows the faulty place, whatever characters the path contains',
  () => {
    // The name holds a quote, backticks, `$(…)`, `${1}` and double quotes. The shell must pass all
    // of them on as plain text, or the command would look for another file.
    const path = place('shop/it\'s `$(touch bad)` ${1} "中文".json')
    writeFileSync(path, '{\n"name": "a\u0001b"}')
    const shown = execFileSync('sh', ['-c', locatingCommand(path, 12)], { encoding: 'utf8', cwd: home })
    expect(shown).toContain('约第 2 行')
    expect(shown).toContain('=> 控制字符 ASCII 1 位于偏移 12')
  },
)
