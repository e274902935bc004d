import { expect, it } from 'vitest'
import { registerClosingTools } from '../../../tools/registry/registerClosingTools'
import { BaseTool, NO_EFFECTS } from '../../../tools/registry/BaseTool'
import { ToolRegistry } from '../../../tools/registry/ToolRegistry'
import type { LLMMessage, LLMProvider } from '../../../models/request/types'
import { ModelError } from '../../../models/request/ModelError'
import { tokensOf } from '../../../models/request/usage'
import { agentNodes } from '../../agentNodes'
import type { AgentNode } from '../../task/nodes'
import { notesRequest } from '../../prompts/notesRequest'
import { scriptedProvider, scriptedServices, startTask } from '../../testAgent'

class WriteTool extends BaseTool {
  readonly name: string = 'file-write'
  readonly description = ''
  readonly securityLevel = 'medium'
  readonly inputSchema = { type: 'object', properties: {} }
  async execute() {
    return { success: true, text: '长'.repeat(3000) }
  }
}

class ReadTool extends WriteTool {
  override readonly name: string = 'file-read'
  override effects = () => NO_EFFECTS
}

/** Returns calls without a result and results without a call, which strict services reject. */
function unpaired(messages: LLMMessage[]): string[] {
  const open = new Set<string | undefined>()
  const wrong: string[] = []
  for (const { role, tool_calls: calls = [], tool_call_id: id } of messages) {
    if (role === 'tool' ? !open.delete(id) : open.size > 0) wrong.push(`${role} ${id}`)
    for (const call of calls) open.add(call.id)
  }
  return open.size > 0 ? [...wrong, ...open].map(String) : wrong
}

it.each([
  ['of known context', 30_000, Infinity, '押金是 3 个月'],
  ['of unknown context', Infinity, Infinity, '押金是 3 个月'],
  ['that rejects long requests', Infinity, 40_000, ''],
])(
  'requests of 80 rounds with a model %s stay within the limit and keep the goal and all pairs of calls and results',
  async (_, known, limit, notes) => {
    let isCompacted = false
    const sizes: number[] = []
    let room = known
    const provider: LLMProvider = {
      ...scriptedProvider(),
      roomForMessages: () => room,
      async chat(messages, options) {
        const size = messages.reduce((sum, message) => sum + tokensOf(message), 0)
        if (size > limit) {
          room = limit * 0.8
          throw new ModelError('length', 'too long')
        }
        expect(unpaired(messages)).toEqual([])
        const call = (part: string, name = 'file-write') => ({
          id: `${sizes.length}${part}`,
          type: 'function' as const,
          function: { name, arguments: JSON.stringify({ path: `${sizes.length}${part}.md` }) },
        })
        const isAskedForNotes = messages.at(-1)?.content === notesRequest(Math.min(4000, room * 0.1))
        if (isAskedForNotes) {
          isCompacted = true
          if (!notes) throw new Error('no answer')
          const isCalling = options?.tool_choice !== 'none' // a model may go on with its work instead
          const toolCalls = isCalling ? [call('n')] : []
          return { content: isCalling ? '接着写' : notes, toolCalls, modelName: 'test', finishReason: 'stop' }
        }
        const round = sizes.push(size)
        if (isCompacted) expect(messages[1]?.content).toContain(notes)
        expect(messages.some(({ content }) => String(content).includes('写完所有章节'))).toBe(true)
        return {
          content: round < 80 ? `写第 ${round} 章` : '全部写完了。',
          toolCalls: round < 80 ? [call('a'), call('b')] : [call('a', 'task_complete')],
          modelName: 'test',
          finishReason: 'stop',
        }
      },
    }
    const registry = new ToolRegistry()
    registerClosingTools(registry)
    registry.registerTool(new WriteTool())
    let kept = Infinity
    const finalize: AgentNode = (state, context) => {
      kept = state.messages.length
      return agentNodes.finalize(state, context)
    }
    const { result } = startTask({
      request: { goal: '写完所有章节' },
      llmProvider: provider,
      toolRegistry: registry,
      services: scriptedServices({ ...agentNodes, finalize }),
    })
    expect(await result).toMatchObject({ success: true })
    expect(sizes).toHaveLength(80)
    expect(isCompacted).toBe(true)
    expect(Math.max(...sizes)).toBeLessThan(Math.min(known, limit, 150_000))
    expect(kept).toBeLessThan(50)
  },
)

it.each([
  ['a model that reads again what it has forgotten can finish', 20, true],
  ['a model that only repeats what it forgets again is stopped', 200, false],
])('%s', async (_, last, isDone) => {
  let round = 0
  const llmProvider: LLMProvider = {
    ...scriptedProvider(),
    roomForMessages: () => 30_000,
    async chat(messages) {
      if (messages.at(-1)?.content === notesRequest(3000)) throw new Error('no answer')
      const name = ++round < last ? 'file-read' : 'task_complete'
      const call = { name, arguments: `{"path":"${round % 10}"}` }
      const toolCalls = [{ id: String(round), type: 'function' as const, function: call }]
      return { content: '', toolCalls, modelName: 'test', finishReason: 'stop' }
    },
  }
  const toolRegistry = new ToolRegistry()
  registerClosingTools(toolRegistry)
  toolRegistry.registerTool(new ReadTool())
  const services = scriptedServices(agentNodes)
  await startTask({ request: { goal: '看十份合同' }, llmProvider, toolRegistry, services }).result
  expect(round === last).toBe(isDone)
  expect(round).toBeLessThan(60)
})

it('of results that the model can’t read at once, the last ones are cut, and their rest is in the record', async () => {
  const requests: LLMMessage[][] = []
  const provider: LLMProvider = {
    ...scriptedProvider(),
    roomForMessages: () => 12_000,
    async chat(messages) {
      const names = requests.push(messages) === 1 ? Array<string>(5).fill('file-write') : ['task_complete']
      const toolCalls = names.map((name, at) => ({
        id: `${requests.length}-${at}`,
        type: 'function' as const,
        function: { name, arguments: `{"path":"${at}"}` },
      }))
      return { content: '好', toolCalls, modelName: 'test', finishReason: 'stop' }
    },
  }
  const toolRegistry = new ToolRegistry()
  registerClosingTools(toolRegistry)
  toolRegistry.registerTool(new WriteTool())
  const request = { goal: '写五章', context: { conversationId: 'c' } }
  await startTask({ request, llmProvider: provider, toolRegistry, services: scriptedServices(agentNodes) })
    .result
  const results = requests[1]!.filter(({ role }) => role === 'tool').map(({ content }) => String(content))
  const isWhole = results.map((result) => result.includes('长'.repeat(3000)))
  expect(isWhole).toEqual([true, true, true, false, false])
  expect(results[4]).toMatch(/从 .+ 的第 \d+ 行接着读/)
  expect(requests[1]!.reduce((sum, message) => sum + tokensOf(message), 0)).toBeLessThan(12_000)
})
