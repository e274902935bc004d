import { isRecord } from '../../../shared/record'
import { getToolExamples, getToolNotes } from './toolExamples'
import type {
  CallEffects,
  ConsentRequest,
  JsonSchema,
  SecurityLevel,
  ToolArgs,
  ToolContext,
  ToolDefinition,
  ToolDisplay,
  ToolResult,
} from './types'

type Validation = { valid: true } | { valid: false; error: string }

/**
 * Base of every tool. `execute` gets arguments that fit `inputSchema`, so a tool may declare them
 * as a `type` (no interface) of its own: `execute(args: { path: string }, context)`. It throws when it fails, with a
 * text that tells the model what to do next.
 */
export abstract class BaseTool {
  abstract readonly name: string
  abstract readonly description: string
  abstract readonly securityLevel: SecurityLevel
  abstract readonly inputSchema: JsonSchema
  readonly enabled: boolean = true

  readonly display: ToolDisplay = { label: '使用工具', icon: 'Wrench' }

  abstract execute(args: ToolArgs, context?: ToolContext): Promise<ToolResult>

  /** A tool that says nothing counts as one that may write. */
  effects(_args: ToolArgs, _context: ToolContext): CallEffects {
    return { reads: [], writes: [], deletes: [], mayWriteAnything: true, usesNetwork: true }
  }

  /** Nothing when the call may run unasked. */
  consentFor(_args: ToolArgs, _context: ToolContext): ConsentRequest | undefined {
    return undefined
  }

  /** How long a call may take. */
  get timeoutMs(): number {
    return 90_000
  }

  get definition(): ToolDefinition {
    const schema = this.inputSchema ?? { type: 'object', properties: {} }
    const examples = getToolExamples(this.name, schema.examples)
    const notes = getToolNotes(this.name)
    let description = this.description ?? ''
    if (examples.length > 0)
      description += `\n\n【调用示例】\n${examples.map((example) => JSON.stringify(example)).join('\n')}`
    if (notes) description += `\n\n【补充说明】\n${notes}`
    return { name: this.name, description, input_schema: schema }
  }

  validate(args: unknown): Validation {
    if (!isRecord(args)) return { valid: false, error: '参数必须是一个对象' }
    for (const name of this.inputSchema?.required ?? []) {
      const property = this.inputSchema.properties?.[name]
      if (!isMissing(args[name], property)) continue
      const meaning = property?.description ? ` (${property.description})` : ''
      return { valid: false, error: `缺少必填参数 "${name}"${meaning}。请提供 ${name} 参数再重新调用。` }
    }
    return { valid: true }
  }
}

/** A required text may be empty only where its schema says so: an empty new file is a fair wish. */
export function isMissing(value: unknown, schema: JsonSchema | undefined): boolean {
  return value === undefined || value === null || (value === '' && schema?.minLength !== 0)
}
