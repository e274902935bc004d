import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { getAppRoot } from '../../base/program/appFolders'
import { type AcceptedRequest, emptyRequest } from '../task/AcceptedRequest'
import { type AgentState, emptyState } from '../task/state/AgentState'
import { factsOfTask } from './factsOfTask'

let folder = ''
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'facts-'))
  mkdirSync(join(folder, 'empty'))
  writeFileSync(join(folder, 'package.json'), '{"name": "shop"}')
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const task = (changed: Partial<AgentState>) => ({ ...emptyState(), goal: '给商店加购物车', ...changed })
const textFor = async (changed: Partial<AgentState>) => (await factsOfTask(task(changed))).join('\n\n')

test('the project and its folders are described once', async () => {
  const place = { workspacePath: folder, allowedPaths: [folder, '/other'], goal: '修复 package.json 报错' }
  const text = await textFor(place)
  expect(text).toContain(`可以写入的目录：\n- ${folder}（工作区）\n- /other\n`)
  expect(text.match(/### 文件: package.json/g)).toHaveLength(1)
  expect(text).toContain('预览：package.json')
  expect(text).not.toContain('Quorvel 自身的目录')
  expect(await textFor({ workspacePath: join(getAppRoot()!, 'src') })).toContain(
    '工作区是 Quorvel 自身的目录',
  )
})

test('an empty workspace is described as empty', async () => {
  expect(await textFor({ workspacePath: join(folder, 'empty') })).toContain('工作区是空的')
})

test('later turns contain only new and changed facts', async () => {
  const memories = [
    { title: '口味', content: '喜欢深色' },
    { title: '', content: '叫我阿梅' },
  ]
  const designer = { agentSystemPrompt: '你是设计师', memories }
  const here = { workspacePath: folder }
  const first = (await factsOfTask(task({ ...here, request: { ...emptyRequest, ...designer } }))).join('\n\n')
  expect(first).toMatch(/^【你的角色设定（必须严格遵守）】\n你是设计师\n\n[^]*\[口味\] 喜欢深色\n- 叫我阿梅/)
  const turns: [Partial<AgentState>, Partial<AcceptedRequest>, RegExp[]][] = [
    [here, designer, []],
    [here, { ...designer, agentSystemPrompt: '你是编辑' }, [/你是编辑$/]],
    [here, { memories }, [/以前的不再适用/]],
    [here, { ...designer, memories: memories.slice(0, 1) }, [/^【用户的长期记忆】[^]*喜欢深色$/]],
    [here, { ...designer, memories: [] }, [/^【用户的长期记忆】\n没有了/]],
    [{ workspacePath: join(folder, 'empty') }, designer, [/empty（工作区）/, /工作区是空的/]],
  ]
  for (const [place, settings, expectedFacts] of turns) {
    const state = task({ ...place, request: { ...emptyRequest, ...settings } })
    const facts = await factsOfTask(state, [{ role: 'user', content: first }])
    expect(facts).toEqual(expectedFacts.map((fact) => expect.stringMatching(fact)))
  }
})
