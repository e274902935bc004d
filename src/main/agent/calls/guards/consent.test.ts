import { expect, it } from 'vitest'
import { DevServers } from '../../../tools/commands/devServers/DevServers'
import { ShellExecutionTool } from '../../../tools/commands/ShellExecutionTool'
import { NO_EFFECTS } from '../../../tools/registry/BaseTool'
import { scriptedProvider } from '../../testAgent'
import { emptyState } from '../../task/state/AgentState'
import type { CallEnvironment, PreparedCall } from '../PreparedCall'
import { consent } from './consent'

it('the approval question contains the complete command', async () => {
  const tool = new ShellExecutionTool(new DevServers())
  const task = emptyState()
  task.config.autoApproveTools = false
  const command = `echo ${'x'.repeat(200)}\ntouch a`
  const call: PreparedCall = {
    ...{ id: '1', name: tool.name, args: { command }, isWhole: true, tool },
    ...{ context: {}, effects: NO_EFFECTS },
  }
  const llmProvider = scriptedProvider()
  const verdict = await consent(call, { task, llmProvider } as unknown as CallEnvironment)
  expect(verdict).toMatchObject({ kind: 'ask', subject: command, isDestructive: false })
})
