/*
 * Runs the start of the custom agents several times on one test profile, with `hostApi` replaced
 * by arrays and maps in memory. The profile and the agent list last for the whole test, while each
 * start loads the modules again.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { AgentFields } from '../../../shared/hostApi/agentManager'
import { createTestStorage, openTestWindow } from '../../storage/testStorage'

/**
 * One agent to import, one whose name is already taken, and one without a name, which is skipped.
 */
const legacy = [{ name: '审查员', icon: '🦊', systemPrompt: '只看正确性' }, { name: '助手' }, { icon: 'Bot' }]

let storage: ReturnType<typeof createTestStorage>
let agents: AgentFields[]
beforeEach(() => {
  storage = createTestStorage()
  storage.put('quorvel_settings_db', 'settings', { custom_agents: JSON.stringify(legacy) })
  agents = [{ name: '助手' }]
  // `push` returns the new length, so this always reports success.
  const create = async (fields: AgentFields) => ({ success: agents.push(fields) > 0 })
  const records = new Map<string, { id: string }>()
  vi.stubGlobal('hostApi', {
    agentManager: { create, list: async () => ({ success: true, agents }) },
    database: {
      findAll: async () => ({ items: [...records.values()] }),
      findById: async (_: string, id: string) => records.get(id),
      create: async (_: string, record: { id: string }) => records.set(record.id, record),
    },
  })
})

async function startPage(): Promise<void> {
  // The window must be opened before the import below, because opening it resets the modules.
  const window = Object.assign(openTestWindow(), { hostApi })
  await (await import('./customAgents')).startCustomAgents()
  window.dispatchEvent(new Event('pagehide'))
  await storage.written()
}

it('imports agents of earlier versions once, as soon as the settings can be read', async () => {
  storage.failures.open = true
  await startPage()
  expect(agents).toHaveLength(1)
  storage.failures.open = false
  await startPage()
  await startPage()
  // Two entries in all: neither the repeated start nor the taken name adds another.
  expect(agents).toMatchObject([
    { name: '助手' },
    { name: '审查员', icon: '🦊', model: 'auto', config: { systemPrompt: '只看正确性' } },
  ])
})
