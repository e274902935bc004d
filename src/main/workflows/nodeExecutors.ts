import type { ModelChoice } from '../../shared/hostApi/models'
import { isRecord } from '../../shared/record'
import type { LLMMessage, LLMProvider } from '../models/request/types'
import { callTool, type CallPlace, type ToolServices } from './callTool'
import { fillIn, interpolate, textOf, type Variables } from './variables'

export interface NodeResult {
  /** Without it the node has failed, and its run with it. */
  success: boolean
  output: unknown
  error?: string
  /** Of the edges behind it, only the first one that bears this name is followed. */
  branch?: 'true' | 'false'
}

/** What nodes work with. */
export interface NodeServices extends ToolServices {
  createProvider(choice: ModelChoice): LLMProvider
}

export interface NodeContext extends CallPlace {
  /** Those of the whole run. */
  variables: Variables
  services: NodeServices
  /** The model that the user has chosen. */
  model: ModelChoice
  waitForHumanInput(prompt: string): Promise<unknown>
}

/** What the nodes of a type do. One that fails ends its run. */
export type NodeExecutor = (config: Variables, context: NodeContext) => Promise<NodeResult> | NodeResult

const done = (output: unknown): NodeResult => ({ success: true, output })

export const nodeExecutors: ReadonlyMap<string, NodeExecutor> = new Map<string, NodeExecutor>([
  ['llm_call', askModel],
  [
    'tool_call',
    async ({ toolName, parameters = {} }, context) => {
      const filled = fillIn(parameters, context.variables)
      if (!isRecord(filled)) throw new TypeError(`工具的参数应是一个对象: ${textOf(parameters)}`)
      const { error, ...outcome } = await callTool(textOf(toolName), filled, context.services, context)
      return { success: error === undefined, output: { toolName, parameters: filled, ...outcome }, error }
    },
  ],
  [
    'condition',
    ({ expression }, { variables }) => {
      const result = evaluateCondition(expression, variables)
      return { ...done({ result, expression }), branch: result ? 'true' : 'false' }
    },
  ],
  ['code_exec', runCode],
  ['transform', ({ expression }, { variables }) => done({ result: interpolate(expression, variables) })],
  [
    'notify',
    ({ message, level }) => {
      console.log(`[Workflow Notify] [${textOf(level || 'info')}] ${textOf(message)}`)
      return done({ notified: true, message, level })
    },
  ],
  [
    'human_input',
    async ({ prompt = '', fields }, { waitForHumanInput }) =>
      done({ input: await waitForHumanInput(textOf(prompt)), fields }),
  ],
  [
    'sub_workflow',
    ({ workflowId }) => {
      throw new Error(`没有保存过的工作流，所以无法运行 "${textOf(workflowId)}"`)
    },
  ],
])

/** Asks the service that the user has connected, for the node's own model if it names one. */
async function askModel(config: Variables, { variables, services, model, signal }: NodeContext) {
  const { prompt, systemPrompt, temperature, maxTokens } = config
  const messages: LLMMessage[] = [{ role: 'user', content: interpolate(prompt, variables) }]
  if (systemPrompt) messages.unshift({ role: 'system', content: interpolate(systemPrompt, variables) })
  const choice = config.model ? { ...model, model: textOf(config.model) } : model
  const { content, modelName, tokenUsage } = await services.createProvider(choice).chat(messages, {
    signal,
    ...(typeof temperature === 'number' && { temperature }),
    ...(typeof maxTokens === 'number' && { maxTokens }),
  })
  if (!content.trim()) throw new Error('模型没有回答')
  return done({ response: content, content, model: modelName, tokenUsage })
}

/** The code finds the run's variables in `variables`. Put into its text, they could become code themselves. */
async function runCode({ code, language }: Variables, context: NodeContext): Promise<NodeResult> {
  if (typeof code !== 'string' || !code.trim()) throw new TypeError('没有要运行的代码')
  const args = {
    code: `globalThis.variables = ${JSON.stringify(context.variables)}\n${code}`,
    ...(language !== undefined && { language }),
  }
  const { result, changes, error } = await callTool('code-exec', args, context.services, context)
  const printed = isRecord(result) ? textOf(result.stdout ?? '').trimEnd() : result
  return { success: error === undefined, output: { code, language, result: printed, changes }, error }
}

/** Nothing is calculated: every text but "false" and the empty one is true. */
function evaluateCondition(expression: unknown, variables: Variables): boolean {
  if (typeof expression !== 'string') return false
  return !['', 'false'].includes(interpolate(expression, variables))
}
