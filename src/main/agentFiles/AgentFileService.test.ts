/*
 * Exercises AgentFileService against a real temporary folder and a real AgentManager, so a save is
 * checked both on disk and in the list of agents. A hook gives each test a fresh folder, with the
 * agents' JSON file beside an `agents` subfolder for the `.vesk` texts. The tests follow a file
 * from creation to deletion, and pin down how the name inside it, not its file name, links it to
 * an agent.
 */
import {
  existsSync,
  lstatSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { AgentFileService } from './AgentFileService'
import { AgentManager } from './AgentManager'
import { agentToVesk } from './writeAgentFile'

let folder: string
let agents: AgentManager
let files: AgentFileService
const place = (name: string) => join(folder, 'agents', name)
const read = (name: string) => readFileSync(place(name), 'utf8')
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'agent-files-'))
  agents = new AgentManager(join(folder, 'agents.json'))
  files = new AgentFileService(join(folder, 'agents'), agents)
})
afterEach(() => rmSync(folder, { recursive: true }))

it('a new file contains all available settings', async () => {
  expect(await files.createFile('写作助手')).toMatchObject({ fileName: '写作助手.vesk' })
  expect(read('写作助手.vesk')).toBe(`---
name: 写作助手
description: 新创建的智能体
icon: 🤖
color: '#8b5cf6'
provider: deepseek
model: deepseek-chat
temperature: 0.7
maxIterations: 0
autoApproveTools: false
tools:
  - file-read
tags: []
---

在这里编写你的系统提示词……
`)
  // Creating a file only writes text. An agent first appears when the file is saved with
  // `saveFile`.
  expect(await agents.listAgents()).toEqual([])
  // The ending is removed whatever its case, so this leads to the file name that is already taken.
  await expect(files.createFile('写作助手.VESK')).rejects.toThrow('文件已存在')
})

it('creating a file with an existing name fails, and missing properties get defaults', async () => {
  // Not awaited, so that both calls overlap. The write queue finishes the first check and write
  // before the second check. Unset and empty looks are filtered out before they are merged, so
  // `icon: ''` can't replace the default.
  const first = files.createFile('a', { name: undefined, icon: '', color: '#112233' })
  await expect(files.createFile('a')).rejects.toThrow('文件已存在')
  expect(read('a.vesk')).toBe((await first).content)
  expect(await files.listFiles()).toMatchObject([{ name: 'a', icon: '🤖', color: '#112233' }])
})

it('saving a linked file writes to the link’s target', async () => {
  // Called for its side effect: it creates the `agents` folder, which `symlinkSync` needs.
  await files.listFiles()
  const elsewhere = join(folder, 'mine.vesk')
  writeFileSync(elsewhere, '---\nname: a\n---\n')
  symlinkSync(elsewhere, place('a.vesk'))
  await files.saveFile('a.vesk', '---\nname: b\n---\n')
  expect(readFileSync(elsewhere, 'utf8')).toContain('name: b')
  expect(lstatSync(place('a.vesk')).isSymbolicLink()).toBe(true)
})

// Folders are dropped first, then the rest is adapted: in `a:b?.` both forbidden characters become
// underscores and the final dot goes, which leaves `a_b_`.
it.each([
  ['../../x/写作', '写作.vesk'],
  ['x.VESK', 'x.vesk'],
  ['CON', '_CON.vesk'],
  ['a:b?.', 'a_b_.vesk'],
])('saves %s under a file name that is valid on every system', async (wanted, fileName) => {
  await files.createFile(wanted)
  expect(readdirSync(join(folder, 'agents'))).toEqual([fileName])
})

it('rejects file names that lead to another folder', async () => {
  const text = '---\nname: a\n---\n'
  // `createFile` adapts such names, but `saveFile` refuses them: `toFileName` would put an
  // underscore before `NUL` and `com1`, and `replaceForbidden` would change `a:b`.
  for (const name of ['NUL', 'com1.vesk', 'a:b'])
    await expect(files.saveFile(name, text)).rejects.toThrow('文件名不可用')
  await expect(files.createFile('.vesk')).rejects.toThrow('文件名为空')
  // Only the last part of a path counts, so this writes `a.vesk` inside the folder, and
  // `/etc/a.vesk` below reads that same file.
  await files.saveFile('../../a', text)
  expect(existsSync(place('a.vesk'))).toBe(true)
  expect(await files.readFile('/etc/a.vesk')).toEqual({ content: text })
})

it('saving creates or updates the agent with the given name, and converts tool and service names', async () => {
  // `docx-gen` is an alias of `docx-generate`, so the two become one entry. The 3 passes through
  // `veskToAgent` and is dropped by the schema of AgentManager.
  const settings = 'provider: zhipu\ntools: [docx-gen, docx-generate, 3]\nstatus: idle'
  // The byte order mark, the Windows line ends and the YAML comment must survive, because the file
  // gets the given text and not a serialized copy.
  const text = `\uFEFF---\r\nname: 甲 # mine\r\n${settings}\r\n---\r\n\r\n只写文档\r\n`
  const saved = await files.saveFile('a', text)
  expect(read('a.vesk')).toBe(text)
  expect(await agents.listAgents()).toMatchObject([
    {
      ...{ name: '甲', icon: '🤖', provider: 'glm', model: 'deepseek-chat' },
      config: { systemPrompt: '只写文档\r\n', temperature: 0.7, enabledTools: ['docx-generate'] },
    },
  ])
  // The name finds the existing agent, so its id stays. A temperature of 0 must not be taken for a
  // missing one, and a single tool name becomes a list.
  const again = await files.saveFile('a', '---\nname: 甲\ntemperature: 0\ntools: file-read\n---\n')
  expect(again).toEqual(saved)
  expect(await agents.listAgents()).toMatchObject([
    { config: { temperature: 0, enabledTools: ['file-read'] } },
  ])

  // A new name in the same file doesn't rename the agent: none is called 乙 yet, so one is created
  // and 甲 stays.
  await files.saveFile('a', '---\nname: 乙\n---\n')
  expect((await agents.listAgents()).map(({ name }) => name)).toEqual(['乙', '甲'])
  // Without the queue, both saves could look for 丙 before either had created it, which would give
  // four agents.
  await Promise.all([1, 2].map(() => files.saveFile('c', '---\nname: 丙\n---\n')))
  expect(await agents.listAgents()).toHaveLength(3)
})

it('does not save an invalid agent file', async () => {
  // The list is never closed. Parsing comes before writing, so neither the file nor an agent may
  // appear.
  const broken = '---\nname: a\ntags: [a\n---\n'
  await expect(files.saveFile('a', broken)).rejects.toThrow(/^YAML 语法错误: /)
  expect(existsSync(place('a.vesk'))).toBe(false)
  expect(await agents.listAgents()).toEqual([])
})

it('creates the file of an agent once, and warns if its content differs from the agent', async () => {
  // The prompt holds a `---` line, which must not be taken for the end of the settings.
  const { id } = await agents.createAgent({
    ...{ name: 'My Agent/1', tags: ['x'] },
    config: { systemPrompt: '第一行\n---\n第二行', enabledTools: ['file-read'] },
  })
  const fileName = 'My_Agent_1.vesk'
  expect(await files.ensureAgentFile(id)).toEqual({ fileName, existed: false })
  const { content, current } = await files.readFile(fileName)
  expect(current).toBeUndefined()
  await files.saveFile(fileName, content)
  // The prompt gains a final newline, because `serializeVesk` ends the file with one.
  // `agentToVesk` removes it again, so the text below is still equal.
  expect(await agents.listAgents()).toMatchObject([
    { id, tags: ['x'], config: { systemPrompt: '第一行\n---\n第二行\n', enabledTools: ['file-read'] } },
  ])
  expect(await files.ensureAgentFile(id)).toEqual({ fileName, existed: true })
  expect(agentToVesk((await agents.getAgent(id))!)).toBe(content)

  await agents.updateAgent(id, { description: '改过' })
  expect((await files.readFile(fileName)).current).toContain('description: 改过')
  expect(read(fileName)).toBe(content)
  const other = await agents.createAgent({ name: 'My_Agent_1' })
  // Both names lead to `My_Agent_1.vesk`, but the file contains the first agent's name, so saving
  // it would change that agent.
  expect(await files.ensureAgentFile(other.id)).toMatchObject({
    ...{ fileName, existed: true },
    warning: expect.stringContaining('另一个智能体「My Agent/1」'),
  })
  await agents.updateAgent(other.id, { name: 'My Agent/1' })
  // Now two agents share the name. The lookup takes the one updated last, which is `other`, so the
  // agent asked for gets the warning.
  expect(await files.ensureAgentFile(id)).toMatchObject({ warning: expect.stringContaining('多个智能体') })
  await expect(files.ensureAgentFile('gone')).rejects.toThrow('智能体未找到')
})

it('lists all files, including those that can’t be parsed', async () => {
  expect(await files.listFiles()).toEqual([])
  writeFileSync(place('坏.vesk'), '---\n: [\n---\n')
  // The oldest possible time puts this file last, as the list starts with the newest.
  utimesSync(place('坏.vesk'), 0, 0)
  writeFileSync(place('notes.txt'), '')
  await files.saveFile('好', "---\nname: 审查\nicon: Bug\ncolor: '#112233'\n---\n")
  const [good, bad] = await files.listFiles()
  expect(good).toMatchObject({ fileName: '好.vesk', name: '审查', icon: 'Bug', color: '#112233' })
  // Without readable settings, the file name serves as the name and the looks are defaults.
  expect(bad).toMatchObject({ fileName: '坏.vesk', name: '坏', icon: '🤖', color: '#8b5cf6' })

  await files.deleteFile('好.vesk')
  await expect(files.deleteFile('好.vesk')).rejects.toThrow('文件不存在')
  // Deleting a file leaves its agent alone. The broken file was only listed, so it never made one.
  expect(await agents.listAgents()).toHaveLength(1)
})
