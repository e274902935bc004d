/*
 * Checks AgentManager through a real JSON file in a temporary folder that is made anew for each
 * test. `open` builds another manager on the same path, which acts as a restart: what it returns
 * must have come from the disk. Other tests keep one manager and break the disk under it, to see
 * that its list doesn't run ahead of what was saved.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { AgentManager } from './AgentManager'

let folder: string
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), 'agents-'))))
afterEach(() => rmSync(folder, { recursive: true }))
const open = () => new AgentManager(join(folder, 'agents.json'))

it('an agent is still there after a restart, and an update keeps its other fields', async () => {
  const before = open()
  const agent = await before.createAgent({
    name: '审查',
    config: { systemPrompt: '只看正确性', temperature: 0 },
  })
  await before.createAgent({ name: '另一个' })
  // Times are compared in milliseconds, so the pause makes the updated agent clearly newer than
  // 另一个.
  await new Promise((later) => setTimeout(later, 5))
  // An update can't change `id` or `createdAt`, and its `config` is merged key by key, so the
  // prompt and the temperature stay.
  const other = { id: 'other', createdAt: 'then', config: { enabledTools: ['file-read'] } }
  await before.updateAgent(agent.id, other)
  const [newest, ...others] = await open().listAgents()
  expect(newest).toMatchObject({
    ...{ id: agent.id, name: '审查', createdAt: agent.createdAt, icon: 'Bot' },
    config: { systemPrompt: '只看正确性', temperature: 0, enabledTools: ['file-read'] },
  })
  expect(others).toHaveLength(1)
})

it('ignores invalid and legacy records, and fills in missing fields', async () => {
  // The first record has a legacy id and the second no name, so both are left out. In the third,
  // the empty icon, the tag 3 and the text 'true' give way to defaults or are dropped.
  const records = [
    { id: 'agent-team', name: '团队' },
    { id: 'nameless' },
    { id: 'a', name: '助手', icon: '', tags: ['a', 3], config: { autoApproveTools: 'true' }, status: 'idle' },
  ]
  writeFileSync(join(folder, 'agents.json'), JSON.stringify(records))
  const agents = await open().listAgents()
  expect(agents).toMatchObject([
    { id: 'a', icon: 'Bot', tags: ['a'], config: { temperature: 0.7, autoApproveTools: false } },
  ])
  expect(agents[0]).not.toHaveProperty('status')
})

it('keeps both of two parallel changes, and reports a change that can’t be saved as failed', async () => {
  const agents = open()
  const { id } = await agents.createAgent({ name: '审查' })
  // The second change must start from the result of the first, or one of the two settings would be
  // lost.
  await Promise.all([
    agents.updateAgent(id, { config: { temperature: 0 } }),
    agents.updateAgent(id, { config: { maxIterations: 9 } }),
  ])
  expect(await open().getAgent(id)).toMatchObject({ config: { temperature: 0, maxIterations: 9 } })
  rmSync(folder, { recursive: true })
  // A file now stands where the folder was, so saving must fail and the old name must remain.
  writeFileSync(folder, 'no folder any more')
  await expect(agents.updateAgent(id, { name: '别的' })).rejects.toThrow()
  expect(await agents.getAgent(id)).toMatchObject({ name: '审查' })
})

it('an agent’s name can’t be removed', async () => {
  const agents = open()
  const { id } = await agents.createAgent({ name: '审查' })
  // The empty name replaces the old one in the merge and then fails the schema, so nothing is
  // stored.
  await expect(agents.updateAgent(id, { name: '' })).rejects.toThrow('名称')
  await expect(agents.createAgent({})).rejects.toThrow('名称')
  expect(await agents.listAgents()).toMatchObject([{ name: '审查' }])
  expect(await agents.deleteAgent('unknown')).toBe(false)
})

it('backs up a damaged file before the first change, and drops a change that can’t be saved', async () => {
  const file = join(folder, 'agents.json')
  // The JSON breaks off inside a string and can't be parsed, so the backup is all that keeps the
  // old text.
  writeFileSync(file, '[{"id": "a", "name": "助')
  const agents = open()
  const { id } = await agents.createAgent({ name: '审查' })
  const kept = readdirSync(folder).find((name) => name.startsWith('agents.json.corrupt'))!
  expect(readFileSync(join(folder, kept), 'utf8')).toContain('助')

  mkdirSync(`${file}.tmp`) // makes every write fail
  await expect(agents.createAgent({ name: '另一个' })).rejects.toThrow()
  await expect(agents.updateAgent(id, { name: '改名' })).rejects.toThrow()
  await expect(agents.deleteAgent(id)).rejects.toThrow()
  // Neither the added agent, the new name nor the deletion may linger in memory after its write
  // failed.
  expect(await agents.listAgents()).toMatchObject([{ name: '审查' }])
})
