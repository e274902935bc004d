import { isRecord } from '../../shared/record'
import type { JsonSchema, ToolDisplay } from '../../shared/tools'
import { ForeignTool, toValidSchema } from '../tools/registry/ForeignTool'
import type { ToolArgs, ToolResult } from '../tools/registry/types'

export type ToolHandler = (args: ToolArgs) => unknown

/** The description that a plugin gives of its tool. The fields can contain any value. */
export interface ToolDeclaration {
  description?: unknown
  inputSchema?: unknown
  /**
   * Annotations as defined by the Model Context Protocol. Without them, the tool is treated as if it could write any
   * file.
   */
  annotations?: unknown
}

/** A tool that is implemented by a plugin. */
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
    this.inputSchema = toValidSchema(copyOrUndefined(inputSchema))
    this.display = { icon: 'Puzzle', label: name.split(':').at(-1) ?? name }
  }

  async execute(args: ToolArgs): Promise<ToolResult> {
    const result = jsonCopy(await this.handler(args))
    return typeof result === 'string' || isRecord(result) ? result : { result }
  }
}

/** Returns a copy that can be converted to JSON, or undefined if that is impossible, as with circular references. */
function copyOrUndefined(value: unknown): unknown {
  try {
    return jsonCopy(value)
  } catch {
    return undefined
  }
}

/** Copies a value by converting it to JSON. Throws if that is impossible. */
function jsonCopy(value: unknown): unknown {
  return value === undefined ? undefined : JSON.parse(JSON.stringify(value) ?? 'null')
}
