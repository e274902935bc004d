import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, expect, it, vi } from 'vitest'
import { userDataFolder } from '../../base/program/appFolders'
import { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import { ToolRegistry } from '../registry/ToolRegistry'
import { registerMcpOperations } from './registerMcpOperations'

let end: () => Promise<void>
afterEach(() => end())

it.each([
  ['{"mcpServers": {', { error: expect.stringContaining('无法读取') }],
  [
    '{"mcpServers": {"gone": {"command": "no-such-program"}}}',
    { servers: [{ name: 'gone', error: expect.stringContaining('找不到命令') }] },
  ],
])('reports the error in a configuration file that existed at the start: %s', async (file, status) => {
  vi.spyOn(console, 'warn').mockReturnValue()
  mkdirSync(userDataFolder(), { recursive: true })
  writeFileSync(join(userDataFolder(), 'mcp-servers.json'), file)
  const bridge = new Bridge()
  end = registerMcpOperations(bridge, () => undefined, new ToolRegistry())
  await vi.waitFor(
    async () => expect(await bridge.dispatch({} as ShellWindow, 'mcp.status', [])).toMatchObject(status),
    20_000,
  )
})
