/*
 * Creates the AgentManager on its file in the user data folder, answers the `agentManager` calls
 * with it, and reports each saved change to the windows. An unknown id and a rejected promise both
 * become failure results.
 */
import { join } from 'node:path'
import type { AgentDefinition } from '../../shared/hostApi/agentManager'
import { failure } from '../../shared/result'
import { userDataFolder } from '../base/program/appFolders'
import type { Bridge } from '../bridge/bridge'
import type { ShellWindow } from '../bridge/ShellWindow'
import { AgentManager } from './AgentManager'

const notFound = failure('智能体未找到')

/** Registers the handlers of `agentManager.*`. */
export function registerAgentManager(bridge: Bridge, windows: () => ShellWindow[]): AgentManager {
  // `windows` is called at every change, so windows opened later are told too.
  const manager = new AgentManager(join(userDataFolder(), 'agent-definitions.json'), (id, agent) => {
    for (const window of windows()) bridge.send(window, 'agentManager', 'onChanged', id, agent)
  })
  bridge.handle('agentManager', {
    list: () => manager.listAgents().then((agents) => ({ success: true, agents }), failure),
    get: (id) => manager.getAgent(id).then(found, failure),
    create: (fields) => manager.createAgent(fields).then(found, failure),
    update: (id, fields) => manager.updateAgent(id, fields).then(found, failure),
    delete: (id) =>
      manager.deleteAgent(id).then((isThere) => (isThere ? { success: true } : notFound), failure),
  })
  // Returned so that other code can share this manager and its change reports.
  return manager
}

/**
 * `get` and `update` resolve to undefined for an unknown id, which becomes a failure here.
 */
const found = (agent?: AgentDefinition) => (agent ? { success: true as const, agent } : notFound)
