import { isRecord } from '../../../shared/record'
import { BaseTool, NO_EFFECTS } from '../registry/BaseTool'
import type {
  CallEffects,
  ConsentRequest,
  JsonSchema,
  SecurityLevel,
  ToolArgs,
  ToolContext,
  ToolResult,
} from '../registry/types'
import type { MCPServerManager, OfferedTool } from './MCPServerManager'
import { withExamples } from './toolExamples'

/** A server's tool as one of the agent's own. */
export class MCPToolWrapper extends BaseTool {
  readonly description: string
  readonly securityLevel: SecurityLevel
  readonly inputSchema: JsonSchema

  constructor(
    private readonly manager: MCPServerManager,
    private readonly tool: OfferedTool,
    readonly name = tool.name,
  ) {
    super()
    this.description = name === tool.name ? tool.description : `${tool.description} (MCP 代理)`
    this.securityLevel = tool.annotations.readOnlyHint ? 'low' : 'medium'
    this.inputSchema = withExamples(tool.name, tool.inputSchema)
  }

  /** What the server says of its tool counts; of one that says nothing, anything may be expected. */
  override effects(args: ToolArgs, context: ToolContext): CallEffects {
    const { readOnlyHint, openWorldHint } = this.tool.annotations
    const usesNetwork = openWorldHint !== false
    return readOnlyHint ? { ...NO_EFFECTS, usesNetwork } : { ...super.effects(args, context), usesNetwork }
  }

  override consentFor(args: ToolArgs): ConsentRequest | undefined {
    const { annotations, serverName } = this.tool
    if (annotations.readOnlyHint || !annotations.destructiveHint) return undefined
    return {
      reason: `MCP 服务器 "${serverName}" 说明这个工具可能删除或覆盖已有的内容`,
      subject: `${this.name} ${JSON.stringify(args, null, 2)}`,
    }
  }

  /** What is missing is told by the schema. */
  override validate(args: unknown) {
    return isRecord(args) ? { valid: true as const } : super.validate(args)
  }

  async execute(args: ToolArgs, { signal }: ToolContext = {}): Promise<ToolResult> {
    const result = await this.manager.callTool(this.tool.name, args, signal)
    if (result.isError) throw new Error(textOf(result.content) || `MCP 工具 "${this.tool.name}" 调用失败`)
    return result
  }
}

function textOf(content: unknown): string {
  const parts: unknown[] = Array.isArray(content) ? content : []
  const texts = parts.map((part) => (isRecord(part) && typeof part.text === 'string' ? part.text : ''))
  return texts.filter(Boolean).join('\n')
}
