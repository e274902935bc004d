import { expect, test } from 'vitest'
import { Bridge } from '../../bridge/bridge'
import type { DesktopShell } from '../../desktop/DesktopShell'
import { HiddenPages } from '../../desktop/browser/hiddenPages'
import type { LanguageServers } from '../../tools/files/languageServers'
import { startTools } from '../../tools/startTools'
import { taskToolRegistry } from '../toolset/registryView'
import { AGENT_RULES } from './agentRules'
import { CLOSING_RULES } from './closingRules'

/** Every request carries these: a new tool or rule has to be worth its characters in all of them. */
const mostCharacters = 12_000

test('what every request of a task begins with stays short', () => {
  const { toolRegistry } = startTools({
    bridge: new Bridge(),
    shell: { mainWindow: () => undefined } as unknown as DesktopShell,
    withFolderGrantRetry: (_reason, _path, action) => action(),
    hiddenPages: new HiddenPages(''),
    languageServers: {} as LanguageServers,
  })
  const tools = taskToolRegistry(toolRegistry).getToolDefinitions()
  const sizes = tools.map((tool) => [tool.name, JSON.stringify(tool).length] as const)
  const total = sizes.reduce((sum, [, size]) => sum + size, AGENT_RULES.length + CLOSING_RULES.length)
  expect(total, JSON.stringify(Object.fromEntries(sizes))).toBeLessThan(mostCharacters)
})
