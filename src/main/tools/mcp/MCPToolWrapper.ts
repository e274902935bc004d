import { isRecord, listOf, parseJson } from '../../../shared/record'
import { ForeignTool } from '../registry/ForeignTool'
import type { JsonSchema, SecurityLevel, ToolArgs, ToolContext, ToolResult } from '../registry/types'
import type { MCPServerManager, OfferedTool } from './MCPServerManager'
import { bytesIn, keepImages } from './keepImages'
import { withExamples } from './toolExamples'

/** A server's tool as one of the agent's own. */
export class MCPToolWrapper extends ForeignTool {
  readonly description: string
  readonly securityLevel: SecurityLevel
  readonly inputSchema: JsonSchema
  override readonly showsImages = true

  constructor(
    private readonly manager: MCPServerManager,
    private readonly tool: OfferedTool,
    readonly name = tool.name,
  ) {
    super(tool.annotations, `MCP 服务器 "${tool.serverName}" 说明这个工具可能删除或覆盖已有的内容`)
    this.description = name === tool.name ? tool.description : `${tool.description} (MCP 代理)`
    this.securityLevel = this.isReadOnly ? 'low' : 'medium'
    this.inputSchema = withExamples(tool.name, allowEmptyTexts(tool.inputSchema))
  }

  /** What is missing is told by the schema. */
  override validate(args: unknown) {
    return isRecord(args) ? { valid: true as const } : super.validate(args)
  }

  async execute(args: ToolArgs, { signal }: ToolContext = {}): Promise<ToolResult> {
    // Only our own files are shown to the model: a server may name any.
    const { path: _, shownImages: __, ...result } = await this.manager.callTool(this.tool.name, args, signal)
    const parts = listOf(result.content)
    const text = textOf(parts)
    if (result.isError) throw new Error(text || `MCP 工具 "${this.tool.name}" 调用失败`)
    if (repeats(result.structuredContent, text)) delete result.structuredContent
    return parts.some(bytesIn) ? { ...result, ...(await keepImages(parts)) } : result
  }
}

function textOf(parts: unknown[]): string {
  const texts = parts.map((part) => (isRecord(part) && typeof part.text === 'string' ? part.text : ''))
  return texts.filter(Boolean).join('\n')
}

/** Most servers send their data twice: as a text for models, and for programs. */
function repeats(data: unknown, text: string): boolean {
  const forms = [JSON.stringify(parseJson(text) ?? text), JSON.stringify(text)]
  return isRecord(data) && [data, data.result].some((value) => forms.includes(JSON.stringify(value)))
}

/** Servers say so where a text must not be empty; our own tools say where it may. */
function allowEmptyTexts(schema: JsonSchema): JsonSchema {
  const properties = Object.entries(schema.properties ?? {}).map(([name, property]) => [
    name,
    schema.required?.includes(name) ? { minLength: 0, ...property } : property,
  ])
  return { ...schema, properties: Object.fromEntries(properties) }
}
