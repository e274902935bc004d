import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { HiddenPages } from '../desktop/browser/hiddenPages'
import { CodeExecutionTool } from './commands/CodeExecutionTool'
import { DeployTool } from './commands/deploy/DeployTool'
import { DevServers } from './commands/devServers/DevServers'
import { ShellExecutionTool } from './commands/ShellExecutionTool'
import { registerDocumentTools } from './documents/registerDocumentTools'
import { registerFileTools } from './files/registerFileTools'
import { ImageGenerationTool } from './media/ImageGenerationTool'
import { ReadMediaFileTool } from './media/ReadMediaFileTool'
import { ScreenshotPageTool } from './media/ScreenshotPageTool'
import { registerClosingTools } from './registry/registerClosingTools'
import { ToolRegistry } from './registry/ToolRegistry'
import type { ToolArgs } from './registry/types'
import { SkillReadTool } from './skills/SkillReadTool'
import { HttpClientTool } from './web/HttpClientTool'

const folder = mkdtempSync(join(tmpdir(), 'descriptions-'))
const registry = new ToolRegistry()
const place = async () => ({ dir: folder, fallback: false, fallbackUsed: false })
const devServers = new DevServers()
const closeFileTools = registerFileTools(registry, (_reason, _path, action) => action())
registerDocumentTools(registry, place)
registerClosingTools(registry)
for (const tool of [
  new ShellExecutionTool(devServers),
  new CodeExecutionTool(place, undefined, devServers),
  new DeployTool(),
  new HttpClientTool(),
  new ImageGenerationTool(place, folder),
  new ReadMediaFileTool((_file, action) => action()),
  new ScreenshotPageTool(new HiddenPages(folder), () => ''),
  new SkillReadTool(),
])
  registry.registerTool(tool)
afterAll(() => {
  closeFileTools()
  rmSync(folder, { recursive: true })
})

const context = { workspacePath: folder, taskId: 't' }
const invalid = [null, 5, 'x', {}, [null], [{ type: 5, text: 5, image: 5 }]]

// Calls are described before their arguments are validated, so an error here would end the whole task.
it.each(registry.listTools())(
  'describes a call of $name with invalid arguments',
  async ({ name, inputSchema }) => {
    const tool = registry.getTool(name)!
    for (const value of invalid) {
      const args: ToolArgs = Object.fromEntries(
        Object.keys(inputSchema.properties ?? {}).map((key) => [key, value]),
      )
      const normalized = registry.normalizeArgs(name, args)
      expect(tool.effects(normalized, context)).toBeDefined()
      await tool.consentFor(normalized, context)
      await tool.reachOf(normalized, context)
      tool.purposeOf(normalized)
    }
  },
)
