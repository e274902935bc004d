import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startCallMemory } from '../../calls/CallMemory'
import type { LLMMessage } from '../../../models/request/types'
import { textOf } from '../../../models/request/messageContent'
import { outsideWorkspaceText } from '../../../workspace/folders/pathRules'
import { locatingCommand } from '../../prompts/corrections/jsonErrorMessage'
import { StreamingManager } from '../../task/stream/StreamingManager'
import { emptyState } from '../../task/state/AgentState'
import { noTools, scriptedProvider } from '../../testAgent'
import type { LoopRun } from '../LoopRun'
import { type LoopState, newLoopState } from '../LoopState'
import { atItsPlace, orient } from './orient'

let home = ''
const place = (...names: string[]) => join(home, ...names)
beforeAll(() => {
  home = mkdtempSync(join(tmpdir(), 'orient-'))
  for (const name of ['.npm/_logs', 'shop/src', 'work']) mkdirSync(place(name), { recursive: true })
  writeFileSync(place('shop/package.json'), '{"name": "a\u0001b"}')
})
afterAll(() => rmSync(home, { recursive: true, force: true }))

interface Scene {
  workspacePath: string
  goal?: string
  answers?: string[]
  /** The user's answer when asked for consent. */
  choice?: number
}

function scene({ workspacePath, goal = '修好它', answers = [], choice }: Scene) {
  const llmProvider = scriptedProvider(...answers)
  const asked: string[] = []
  const requestDecision = async ({ question }: { question: string }) => {
    asked.push(question)
    return { choiceIndex: choice ?? 1, choiceText: '', timedOut: false }
  }
  const run = {
    llmProvider,
    toolRegistry: noTools,
    stream: new StreamingManager('t'),
    decisionMgr: { requestDecision },
    signal: new AbortController().signal,
    task: { ...emptyState(), goal, workspacePath },
    plan: [],
    brief: '',
    shownImages: new Set(),
    tellings: [],
  } as unknown as LoopRun
  return { run, asked, requests: llmProvider.asked }
}

async function after(messages: LLMMessage[], change: Partial<LoopState> = {}): Promise<LoopState> {
  const state = newLoopState([], await startCallMemory(''))
  return { ...state, round: 1, messages: [{ role: 'assistant', content: '' }, ...messages], ...change }
}
const refused = (path: string): LLMMessage => ({
  role: 'tool',
  content: outsideWorkspaceText(path, place('work')),
})
const root = (path: string) => JSON.stringify({ projectRoot: path, reason: 'cd' })

test('work that has strayed into a log folder moves into the project, once', async () => {
  const { run, asked, requests } = scene({
    workspacePath: place('.npm/_logs'),
    answers: [root(place('shop'))],
  })
  const state = await orient(await after([]), run)
  expect(state.memory.currentCwd).toBe(place('shop'))
  expect(textOf(state.messages.at(-1)!)).toContain(`真实项目根已确认为：\n\`\`\`\n${place('shop')}\n`)
  expect(atItsPlace(run, state).task.allowedPaths).toEqual([place('shop')])
  expect(await orient(state, run)).toBe(state)
  expect([asked.length, requests.length]).toEqual([0, 1])
})

test('a model that finds nothing three times is followed by a search', async () => {
  const { run } = scene({ workspacePath: place('.npm/_logs'), answers: ['?', root('/'), root('src')] })
  let state = await after([])
  for (let round = 0; round < 2; round++) state = await orient(state, run)
  expect(state.orientation.projectRoot).toBeUndefined()
  state = await orient(state, run)
  expect(state.orientation.projectRoot).toBe(place('shop'))
})

test.each([
  ['allows it', 0, true],
  ['does not', 1, false],
])('a project outside the workspace is the user’s to open: who %s', async (_case, choice, moves) => {
  const { run, asked } = scene({ workspacePath: place('work'), answers: [root(place('shop'))], choice })
  const state = await orient(await after([refused(place('shop/package.json'))]), run)
  expect(asked).toHaveLength(1)
  expect(state.orientation.projectRoot === place('shop')).toBe(moves)
  await orient({ ...state, messages: [...state.messages, refused(place('shop/package.json'))] }, run)
  expect(asked).toHaveLength(1)
})

test('a refused system file, or a path that is no place, starts no search', async () => {
  const { run, requests } = scene({ workspacePath: place('work') })
  const state = await after([refused('/etc/hosts'), refused('/workspace/src/a.ts')])
  expect(await orient(state, run)).toBe(state)
  expect(requests).toEqual([])
})

test('a broken JSON file is explained once for each place, and a sound one not at all', async () => {
  const { run } = scene({ workspacePath: place('shop') })
  const error = (position: number): LLMMessage => ({
    role: 'tool',
    content: `npm error JSON.parse Invalid package.json: Bad control character in string at position ${position}`,
  })
  const first = await orient(await after([error(11)]), run)
  const hint = textOf(first.messages.at(-1)!)
  expect(hint).toContain(`（类型 control-char，position 11）。\n真实项目根为 ${place('shop')}`)
  expect(await orient(first, run)).toBe(first)
  const second = await orient({ ...first, messages: [...first.messages, error(12)] }, run)
  expect(textOf(second.messages.at(-1)!)).toContain('第 2 次同类拦截')
  writeFileSync(place('shop/package.json'), '{}')
  const mended = await after([error(13)])
  expect(await orient(mended, run)).toBe(mended)
})

test.skipIf(process.platform === 'win32')('the command shows the place, whatever the path holds', () => {
  const path = place('shop/it\'s `$(touch bad)` ${1} "中文".json')
  writeFileSync(path, '{\n"name": "a\u0001b"}')
  const shown = execFileSync('sh', ['-c', locatingCommand(path, 12)], { encoding: 'utf8', cwd: home })
  expect(shown).toContain('约第 2 行')
  expect(shown).toContain('=> 控制字符 ASCII 1 位于偏移 12')
})
