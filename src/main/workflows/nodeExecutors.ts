import { interpolate, textOf, type Variables } from './variables'

export interface NodeResult {
  /** Without it the node has failed; its workflow goes on. */
  success: boolean
  output: unknown
  error?: string
  /** Of the edges behind it, only the first one that bears this name is followed. */
  branch?: 'true' | 'false'
}

export interface NodeContext {
  /** Those of the whole run. */
  variables: Variables
  waitForHumanInput(prompt: string): Promise<unknown>
}

/** What the nodes of a type do. One that throws ends its workflow. */
export type NodeExecutor = (config: Variables, context: NodeContext) => Promise<NodeResult> | NodeResult

const done = (output: unknown): NodeResult => ({ success: true, output })

export const nodeExecutors: ReadonlyMap<string, NodeExecutor> = new Map<string, NodeExecutor>([
  [
    'llm_call',
    ({ model, prompt }) =>
      done({ response: `[LLM Call Stub] model=${textOf(model)}, prompt=${textOf(prompt)}`, content: '' }),
  ],
  [
    'tool_call',
    ({ toolName, parameters }) =>
      done({ toolName, parameters, result: `[Tool Call Stub] ${textOf(toolName)} executed` }),
  ],
  [
    'condition',
    ({ expression }, { variables }) => {
      const result = evaluateCondition(expression, variables)
      return { ...done({ result, expression }), branch: result ? 'true' : 'false' }
    },
  ],
  [
    'code_exec',
    ({ code, language }) =>
      done({ code, language, result: `[Code Exec Stub] ${textOf(language)} code executed` }),
  ],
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
    ({ workflowId, input }) =>
      done({ workflowId, input, result: `[Sub Workflow Stub] ${textOf(workflowId)}` }),
  ],
])

/** Nothing is calculated: every text but "false" and the empty one is true. */
function evaluateCondition(expression: unknown, variables: Variables): boolean {
  if (typeof expression !== 'string') return false
  return !['', 'false'].includes(interpolate(expression, variables))
}
