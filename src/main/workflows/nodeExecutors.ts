import type { ModelChoice } from '../../shared/hostApi/models'
import { isRecord } from '../../shared/record'
import type { LLMMessage, LLMProvider } from '../models/request/types'
import { callTool, type CallSite, type ToolServices } from './callTool'
import { interpolateAll, interpolate, textOf, type Variables } from './variables'

export interface NodeResult {
  /** If false, the whole run fails. */
  success: boolean
  output: unknown
  error?: string
  /** If set, only the first outgoing edge with this name is followed. */
  branch?: 'true' | 'false'
}

/** The services that nodes use. */
export interface NodeServices extends ToolServices {
  createProvider(choice: ModelChoice): LLMProvider
}

export interface NodeContext extends CallSite {
  /** The variables of the run. */
  variables: Variables
  services: NodeServices
  /** The model selected by the user. */
  model: ModelChoice
  waitForHumanInput(prompt: string): Promise<unknown>
}

/** Executes a node of a certain type. If it fails, the whole run fails. */
export type NodeExecutor = (config: Variables, context: NodeContext) => Promise<NodeResult> | NodeResult

const done = (output: unknown): NodeResult => ({ success: true, output })

export const nodeExecutors: ReadonlyMap<string, NodeExecutor> = new Map<string, NodeExecutor>([
  ['llm_call', askModel],
  [
    'tool_call',
    async ({ toolName, parameters = {} }, context) => {
      const filled = interpolateAll(parameters, context.variables)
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

/** Sends a request to the user's model service. The node can select another model. */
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

/**
 * Runs code, which can read the run's variables from `variables`. They aren't inserted into the code, because their
 * content could be executed.
 */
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

/**
 * Evaluates a condition. It is false if the text is empty or "false" after inserting variables; there are no
 * operators.
 */
function evaluateCondition(expression: unknown, variables: Variables): boolean {
  if (typeof expression !== 'string') return false
  return !['', 'false'].includes(interpolate(expression, variables))
}
