import { isRecord, listOf, parseJson } from '../../../shared/record'
import { ForeignTool } from '../registry/ForeignTool'
import type {
  JsonSchema,
  SecurityLevel,
  ToolArgs,
  ToolContext,
  ToolDefinition,
  ToolResult,
} from '../registry/types'
import type { MCPServerManager, OfferedTool } from './MCPServerManager'
import { binaryDataOf, saveImages } from './saveImages'
import { withExamples } from './toolExamples'

/** Makes a server's tool available as one of the agent's tools. */
export class MCPToolWrapper extends ForeignTool {
  readonly description: string
  readonly securityLevel: SecurityLevel
  readonly inputSchema: JsonSchema
  protected override readonly service: string
  override readonly showsImages = true

  constructor(
    private readonly manager: MCPServerManager,
    private readonly tool: OfferedTool,
    readonly name = tool.name,
  ) {
    super(tool.annotations, `MCP 服务器 "${tool.serverName}" 说明这个工具可能删除或覆盖已有的内容`)
    this.service = `MCP 服务器 ${tool.serverName}`
    const others = tool.sameNameAt.length > 0 && `（${tool.sameNameAt.join('、')} 的同名工具用不了）`
    this.description = [tool.description, name !== tool.name && '(MCP 代理)', others]
      .filter(Boolean)
      .join(' ')
    this.securityLevel = this.isReadOnly ? 'low' : 'medium'
    this.inputSchema = withExamples(tool.name, allowEmptyTexts(tool.inputSchema))
  }

  protected override buildDefinition(): ToolDefinition {
    return { ...super.buildDefinition(), server: this.tool.serverName }
  }

  /** Missing arguments aren't checked here, because the server reports them itself. */
  override validate(args: unknown) {
    return isRecord(args) ? { valid: true as const } : super.validate(args)
  }

  async execute(args: ToolArgs, { signal }: ToolContext = {}): Promise<ToolResult> {
    // Removes fields that would show local files to the model, because a server could name any file.
    const { path: _, shownImages: __, ...result } = await this.manager.callTool(this.tool.name, args, signal)
    const parts = listOf(result.content)
    const text = textOf(parts)
    if (result.isError) throw new Error(text || `MCP 工具 "${this.tool.name}" 调用失败`)
    if (repeats(result.structuredContent, text)) delete result.structuredContent
    return parts.some(binaryDataOf) ? { ...result, ...(await saveImages(parts)) } : result
  }
}

function textOf(parts: unknown[]): string {
  const texts = parts.map((part) => (isRecord(part) && typeof part.text === 'string' ? part.text : ''))
  return texts.filter(Boolean).join('\n')
}

/** Whether the structured data only repeats the text, if only in a field of its own. Most servers send both. */
function repeats(data: unknown, text: string): boolean {
  if (!isRecord(data)) return false
  const forms = [JSON.stringify(parseJson(text) ?? text), JSON.stringify(text)]
  const [only, ...others] = Object.values(data)
  return [data, others.length === 0 && only].some((value) => forms.includes(JSON.stringify(value)))
}

/**
 * Allows empty texts in required arguments. Built-in tools reject them by default, while MCP schemas set `minLength`
 * where needed.
 */
function allowEmptyTexts(schema: JsonSchema): JsonSchema {
  const properties = Object.entries(schema.properties ?? {}).map(([name, property]) => [
    name,
    schema.required?.includes(name) ? { minLength: 0, ...property } : property,
  ])
  return { ...schema, properties: Object.fromEntries(properties) }
}
