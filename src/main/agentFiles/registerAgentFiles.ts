import { join } from 'node:path'
import { answered, succeeded } from '../../shared/result'
import { userDataFolder } from '../base/program/appFolders'
import type { Bridge } from '../bridge/bridge'
import { AgentFileService } from './AgentFileService'
import type { AgentManager } from './AgentManager'

/** Answers `agentFiles.*`. */
export function registerAgentFiles(bridge: Bridge, agents: AgentManager): void {
  const service = new AgentFileService(join(userDataFolder(), 'agents'), agents)
  const { agentsDir } = service
  const ensure = (agentId: string) => answered(() => service.ensureAgentFile(agentId))
  bridge.handle('agentFiles', {
    list: () => answered(async () => ({ files: await service.listFiles(), agentsDir })),
    read: (fileName) => answered(async () => ({ ...(await service.readFile(fileName)), agentsDir })),
    save: (fileName, content) => answered(() => service.saveFile(fileName, content)),
    delete: (fileName) => succeeded(() => service.deleteFile(fileName)),
    create: (fileName, options) => answered(() => service.createFile(fileName, options)),
    import: ensure,
    ensure,
  })
}
