import type { ResolveOutputDir } from '../../workspace/outputFolder'
import type { ToolRegistry } from '../framework/ToolRegistry'
import { HttpClientTool } from '../web/HttpClientTool'
import { CodeExecutionTool } from './CodeExecutionTool'
import { DeployTool } from './deploy/DeployTool'
import type { DevServers } from './devServers/DevServers'
import { ShellExecutionTool } from './ShellExecutionTool'

/** Models see the tools in their order of registration: commands come first, before the file tools. */
export function registerShellTool(registry: ToolRegistry, devServers: DevServers): void {
  registry.registerTool(new ShellExecutionTool(devServers))
}

/** Behind the file tools. */
export function registerProcessTools(registry: ToolRegistry, resolveOutputDir: ResolveOutputDir): void {
  registry.registerTool(new DeployTool())
  registry.registerTool(new CodeExecutionTool(resolveOutputDir))
  registry.registerTool(new HttpClientTool())
}
