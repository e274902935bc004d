import { isRecord } from '../../shared/record'
import type { JsonSchema, ToolDisplay } from '../../shared/tools'
import { ForeignTool, toValidSchema } from '../tools/registry/ForeignTool'
import type { ToolArgs, ToolResult } from '../tools/registry/types'

export type ToolHandler = (args: ToolArgs) => unknown

/** What a plugin says of its tool; it may have put anything into the fields. */
export interface ToolDeclaration {
  description?: unknown
  inputSchema?: unknown
  /** As in the Model Context Protocol. Without them the tool counts as one that may write. */
  annotations?: unknown
}

/** A tool whose code a plugin brings. */
export class PluginTool extends ForeignTool {
  readonly description: string
  readonly securityLevel = 'medium'
  readonly inputSchema: JsonSchema
  override readonly display: ToolDisplay

  constructor(
    readonly name: string,
    readonly declaration: ToolDeclaration,
    readonly handler: ToolHandler,
  ) {
    const { description, inputSchema, annotations } = declaration
    super(isRecord(annotations) ? annotations : {}, '插件的这个工具可能删除或覆盖内容')
    this.description = typeof description === 'string' ? description : ''
    this.inputSchema = toValidSchema(writable(inputSchema))
    this.display = { icon: 'Puzzle', label: name.split(':').at(-1) ?? name }
  }

  async execute(args: ToolArgs): Promise<ToolResult> {
    const result = plainCopy(await this.handler(args))
    return typeof result === 'string' || isRecord(result) ? result : { result }
  }
}

/** A copy, which can go into every request; nothing of what refers to itself. */
function writable(value: unknown): unknown {
  try {
    return plainCopy(value)
  } catch {
    return undefined
  }
}

/** What can't be written down fails here, as the tool's own fault. */
function plainCopy(value: unknown): unknown {
  return value === undefined ? undefined : JSON.parse(JSON.stringify(value) ?? 'null')
}
