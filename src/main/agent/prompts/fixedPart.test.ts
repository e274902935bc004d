import { expect, test } from 'vitest'
import { Bridge } from '../../bridge/bridge'
import type { DesktopShell } from '../../desktop/DesktopShell'
import { HiddenPages } from '../../desktop/browser/hiddenPages'
import type { LanguageServers } from '../../tools/files/languageServers'
import { startTools } from '../../tools/startTools'
import { taskToolRegistry } from '../toolset/registryView'
import { AGENT_RULES } from './agentRules'
import { CLOSING_RULES } from './closingRules'

/** The limit for the rules and tool definitions, which are part of every request. */
const maxCharacters = 12_000

test('the rules and tool definitions in every request stay short', () => {
  const { toolRegistry } = startTools({
    bridge: new Bridge(),
    shell: { mainWindow: () => undefined } as unknown as DesktopShell,
    // Runs the action at once, without asking for access to a folder.
    withFolderGrantRetry: (_reason, _path, action) => action(),
    hiddenPages: new HiddenPages(''),
    languageServers: {} as LanguageServers,
  })
  const tools = taskToolRegistry(toolRegistry).getToolDefinitions()
  const sizes = tools.map((tool) => [tool.name, JSON.stringify(tool).length] as const)
  // The sum starts from the two rule texts, then adds one size per tool.
  const total = sizes.reduce((sum, [, size]) => sum + size, AGENT_RULES.length + CLOSING_RULES.length)
  // The limit itself already fails. The sizes by tool name serve as the failure message, so it
  // shows which definition has grown.
  expect(total, JSON.stringify(Object.fromEntries(sizes))).toBeLessThan(maxCharacters)
})
