import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { EarlierMessage } from '../../../shared/agent/taskRequest'
import type { LLMMessage } from '../../models/request/types'
import { noTools, scriptedNodes, scriptedProvider, scriptedServices } from '../testAgent'
import { taskFileCache } from '../memory/taskFileCache'
import { askHowTurnEnds } from '../prompts/closingMessages'
import { emptyRequest } from '../task/AcceptedRequest'
import { runInTask } from '../task/runningTasks'
import { emptyState } from '../task/state/AgentState'
import { TurnWriter } from '../task/turn/TurnWriter'
import { initFileBackupService } from '../../workspace/history/FileBackupService'
import { closeTurn } from './closeTurn'
import { openTurn } from './openTurn'

let folder = ''
beforeAll(() => void (folder = mkdtempSync(join(tmpdir(), 'turns-'))))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const read = (id: string, result?: string): LLMMessage[] => [
  {
    role: 'assistant',
    content: '',
    tool_calls: [{ id, type: 'function', function: { name: 'file-read', arguments: '{}' } }],
  },
  ...(result === undefined ? [] : [{ role: 'tool' as const, tool_call_id: id, content: result }]),
]
const answer = (content: string): LLMMessage => ({ role: 'assistant', content })

/** A conversation whose turns start with a goal and end with the given messages. */
function conversation(conversationId: string) {
  const services = scriptedServices(scriptedNodes().nodes)
  const said: EarlierMessage[] = []
  const turn = (
    goal: string,
    added: LLMMessage[],
    compacted?: LLMMessage[],
    workspacePath = folder,
    isKilled = false,
  ) => {
    const taskId = `t${said.length}`
    const request = { ...emptyRequest, context: { earlierMessages: [...said] } }
    return runInTask(
      { taskId, request, turn: new TurnWriter(services.turns, conversationId, taskId) },
      async (task) => {
        const run = { task, services, llmProvider: scriptedProvider(), toolRegistry: noTools }
        const state = { ...emptyState(), goal, conversationId, workspacePath }
        const opened = await openTurn(run, state)
        const { messages } = opened
        if (compacted) task.turn?.compact([messages[0]!, ...compacted])
        task.turn?.save([...(compacted ? [messages[0]!, ...compacted] : messages), ...added])
        const toolExecutions = [
          { name: 'file-write', args: {}, result: '', success: true, duration: 0, timestamp: 0 },
        ]
        const changedFiles = said.length === 0 ? [join(folder, 'a.txt')] : []
        const document = join(folder, '合同.docx')
        const records = toolExecutions.map((one) => ({ ...one, changedFiles, document }))
        if (!isKilled) await closeTurn(task, { ...opened, toolExecutions: records })
        said.push(
          { id: `u${taskId}`, role: 'user', content: goal },
          { id: `a${taskId}`, role: 'assistant', content: 'in short', taskId },
        )
        return messages
      },
    )
  }
  return { said, turn }
}

const textsOf = (messages: LLMMessage[]) => messages.map(({ content }) => String(content).split('\n')[0])

it('each turn continues the previous one, unless messages were undone', async () => {
  writeFileSync(join(folder, 'a.txt'), '1')
  const { said, turn } = conversation('c1')
  const first = await turn('读一读', [...read('1', '端口是 4123'), answer('好的')])
  const second = await turn('再来', [answer('第二个')])
  expect(second.slice(0, first.length)).toEqual(first)
  expect(textsOf(second.slice(first.length))).toEqual(['', '端口是 4123', '好的', '再来'])
  expect((await turn('还有', [])).slice(0, second.length)).toEqual(second)
  said.splice(2)
  expect(textsOf(await turn('换一个', [])).slice(-2)).toEqual(['好的', '换一个'])
})

it('a summary replaces the messages it covers, and is dropped when one of them was deleted', async () => {
  const { said, turn } = conversation('c2')
  await turn('一', [answer('甲')])
  await turn('二', [answer('乙')], [{ role: 'user', content: '以上的摘要' }])
  expect(textsOf(await turn('三', [])).slice(1)).toEqual(['以上的摘要', '乙', '三'])
  said.splice(0, 2)
  expect(textsOf(await turn('四', [])).slice(1)).toEqual(['二', '乙', '三', '四'])
})

it('a turn contains changed files, the interruption of the last turn, and calls with unknown outcome', async () => {
  const { turn } = conversation('c3')
  await turn('写一写', read('9'))
  utimesSync(join(folder, 'a.txt'), 1, 1)
  await wait(20) // the system's file times are up to 10 ms behind the clock
  writeFileSync(join(folder, '合同.docx'), 'as the user has saved it')
  const messages = await turn('做到哪里了？', [])
  expect(messages.at(-2)).toMatchObject({
    role: 'tool',
    tool_call_id: '9',
    content: expect.stringContaining('可能没有执行'),
  })
  expect(messages.at(-1)?.said).toBe('做到哪里了？')
  expect(messages.at(-1)?.news).toMatch(/没有做完[^]*有了变化[^]*a\.txt、合同\.docx/)
  expect(messages.at(-1)?.content).toContain(messages.at(-1)?.news)
  expect((await turn('谢谢', [])).at(-1)?.content).not.toContain('有了变化')
})

it('after a kill, a turn names the files that others have changed, but not its own changes', async () => {
  const { turn } = conversation('c12')
  const [own, theirs] = ['a.txt', 'b.txt'].map((name) => join(folder, name)) as [string, string]
  writeFileSync(own, 'before')
  await turn('写一写', [answer('好')])
  for (const path of [own, theirs]) writeFileSync(path, 'by the agent')
  const [call, result] = read('1', '写好了') as [LLMMessage, LLMMessage]
  await turn('再写', [call, { ...result, changed: [own, theirs] }], undefined, folder, true)
  utimesSync(theirs, 1, 1)
  expect((await turn('到哪里了？', [])).at(-1)?.news).toMatch(/有了变化.*：b\.txt$/)
})

it.each([false, true])(
  'a turn names the undone changes by their goal; after a kill: %s',
  async (isKilled) => {
    const backups = initFileBackupService(mkdtempSync(join(tmpdir(), 'backups-')))
    const { turn } = conversation(`c10${isKilled}`)
    const path = join(folder, '库存.txt')
    const backupId = await backups.backup(path, 't0')
    writeFileSync(path, '20 件')
    await backups.saveAfter(backupId)
    await turn('加上库存', [answer('做好了')], undefined, folder, isKilled)
    await backups.undo([{ filePath: path, backupId }])
    const next = (await turn('再看看', [answer('好')])).at(-1)
    expect(next?.news).toMatch(/^用户撤销了你做「加上库存」时的改动.*：库存\.txt$/)
    expect(next?.content).toContain(next?.news)
    expect((await turn('谢谢', [])).at(-1)?.news).toBeUndefined()
  },
)

it('undone changes are still told after a failed turn whose question was repeated', async () => {
  const backups = initFileBackupService(mkdtempSync(join(tmpdir(), 'backups-')))
  const { said, turn } = conversation('c11')
  const path = join(folder, '价格.txt')
  const backupId = await backups.backup(path, 't0')
  writeFileSync(path, '12 元')
  await backups.saveAfter(backupId)
  await turn('写上价格', [answer('做好了')])
  await backups.undo([{ filePath: path, backupId }])
  await turn('都做了什么？', [])
  const again = await turn('都做了什么？', [answer('价格撤销了')])
  said.splice(4, 1) // the retry directly follows the failed message
  const next = await turn('谢谢', [])
  expect(next.slice(0, again.length)).toEqual(again)
  expect(next.filter(({ news }) => news?.includes('用户撤销了你做「写上价格」'))).toHaveLength(1)
})

it('a folder that was the workspace before stays open after a change', async () => {
  const { turn } = conversation('c9')
  const other = join(folder, 'other')
  await turn('看看', [answer('看了')])
  expect((await turn('换到这里', [answer('好')], undefined, other)).at(-1)?.content).toContain(
    `- ${other}（工作区）\n- ${folder}\n`,
  )
})

it('a turn lists files that were changed during the previous one', async () => {
  const { turn } = conversation('c7')
  const seen = join(folder, 'seen.txt')
  writeFileSync(seen, 'as the user left it')
  await turn('读一读', [answer('读了')])
  taskFileCache.set('c7', seen, { content: 'as the model saw it', mtimeMs: 1 })
  await turn('再想想', [answer('想好了')])
  expect((await turn('继续', [answer('好')])).at(-1)?.content).toMatch(/有了变化[^]*seen\.txt/)
})

it('a turn lists new files in its folder once, whatever their modification time', async () => {
  const { turn } = conversation('c6')
  await turn('写一写', [answer('写好了')])
  await new Promise((resolve) => setTimeout(resolve, 20)) // file times have a low resolution
  writeFileSync(join(folder, '名单.csv'), '王芳')
  utimesSync(join(folder, '名单.csv'), 1, 1)
  expect((await turn('看看名单', [answer('好')])).at(-1)?.content).toMatch(/是新的[^]*名单\.csv/)
  expect((await turn('谢谢', [])).at(-1)?.content).not.toContain('是新的')
})

it('a question that was repeated after a failure is in the history once', async () => {
  const { said, turn } = conversation('c8')
  await turn('押金是多少？', [])
  await turn('押金是多少？', [answer('两个月租金')])
  said.splice(2, 1) // the retry directly follows the failed message
  expect(textsOf(await turn('谢谢', [])).slice(1)).toEqual(['押金是多少？', '两个月租金', '谢谢'])
})

it('only an unfinished turn counts as interrupted, not one whose answer was undone', async () => {
  const { said, turn } = conversation('c5')
  const closing: LLMMessage = {
    role: 'assistant',
    content: '好了',
    tool_calls: [{ id: '1', type: 'function', function: { name: 'task_complete', arguments: '{}' } }],
  }
  const isToldSo = async (goal: string, added: LLMMessage[]) =>
    String((await turn(goal, added)).at(-1)?.content).includes('没有做完')
  expect(await isToldSo('一', [closing, { role: 'tool', tool_call_id: '1', content: '已确认。' }])).toBe(
    false,
  )
  expect(await isToldSo('二', [])).toBe(false)
  expect(await isToldSo('三', [{ ...answer('从前'), isBrokenOff: true }])).toBe(true)
  expect(await isToldSo('四', [answer('讲完了')])).toBe(true)
  said.pop()
  expect(await isToldSo('四', [answer('讲完了'), { role: 'user', content: askHowTurnEnds }])).toBe(false)
  const next = await turn('五', [])
  expect(next.at(-2)?.content).toBe('讲完了')
  expect(next.at(-1)?.content).not.toContain('没有做完')
})

it('without stored turns, the history contains the visible messages of the conversation', async () => {
  const { said, turn } = conversation('c4')
  said.push(
    { id: 'u', role: 'user', content: '名单里几个人？' },
    { id: 'a', role: 'assistant', content: '三个' },
  )
  expect(textsOf(await turn('他们是谁？', [])).slice(1, 3)).toEqual(['名单里几个人？', '三个'])
})
