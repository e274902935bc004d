/*
 * Connects the `agentFiles` calls of the bridge to an AgentFileService on the `agents` folder in
 * the user data folder. The result helpers wrap each call, and `list` and `read` also return the
 * folder's path.
 */
import { join } from 'node:path'
import { resultWith, operationResult } from '../../shared/result'
import { userDataFolder } from '../base/program/appFolders'
import type { Bridge } from '../bridge/bridge'
import { AgentFileService } from './AgentFileService'
import type { AgentManager } from './AgentManager'

/** Registers the handlers of `agentFiles.*`. */
export function registerAgentFiles(bridge: Bridge, agents: AgentManager): void {
  // One service for all handlers, because each has its own write queue, and two queues could let
  // parallel saves create the same agent twice.
  const service = new AgentFileService(join(userDataFolder(), 'agents'), agents)
  const { agentsDir } = service
  const ensure = (agentId: string) => resultWith(() => service.ensureAgentFile(agentId))
  bridge.handle('agentFiles', {
    list: () => resultWith(async () => ({ files: await service.listFiles(), agentsDir })),
    read: (fileName) => resultWith(async () => ({ ...(await service.readFile(fileName)), agentsDir })),
    save: (fileName, content) => resultWith(() => service.saveFile(fileName, content)),
    delete: (fileName) => operationResult(() => service.deleteFile(fileName)),
    create: (fileName, options) => resultWith(() => service.createFile(fileName, options)),
    import: ensure,
    ensure,
  })
}
