import type { ToolListEntry } from '../../../shared/tools'
import type { ChangeTracker } from '../../workspace/history/ChangeTracker'
import { heldNote } from '../../workspace/history/heldNote'
import type { BaseTool } from './BaseTool'
import { normalizeArgs } from './normalizeArgs'
import { checkSchema, ToolValidationError } from './schemaCheck'
import { getToolExamples } from './toolExamples'
import { ALWAYS_OFFERED_TOOLS } from './toolNames'
import type { SecurityLevel, ToolArgs, ToolContext, ToolDefinition, ToolResult } from './types'

/** Every tool that the agent can call, by name and in order of registration. */
export class ToolRegistry {
  private readonly tools = new Map<string, BaseTool>()

  /** Without a tracker, what commands change can't be undone. */
  constructor(private readonly tracker?: ChangeTracker) {}

  /** Replaces a tool of the same name. */
  registerTool(tool: BaseTool): void {
    this.tools.set(tool.name, tool)
  }

  unregisterTool(name: string): void {
    this.tools.delete(name)
  }

  getTool(name: string): BaseTool | undefined {
    return this.tools.get(name)
  }

  /** Disabled tools too. */
  listTools(): ToolListEntry[] {
    return [...this.tools.values()].map((tool) => ({
      name: tool.name,
      display: tool.display,
      description: tool.description ?? '',
      securityLevel: tool.securityLevel,
      inputSchema: tool.inputSchema ?? { type: 'object', properties: {} },
      ...(ALWAYS_OFFERED_TOOLS.has(tool.name) && { isAlwaysOffered: true }),
    }))
  }

  /** What models are offered: the enabled tools, with call examples in their descriptions. */
  getToolDefinitions(): ToolDefinition[] {
    return [...this.tools.values()].filter((tool) => tool.enabled).map((tool) => tool.definition)
  }

  getSecurityLevel(name: string): SecurityLevel {
    return this.tools.get(name)?.securityLevel ?? 'high'
  }

  /**
   * The arguments as the tool will see them. Whoever judges a call before it runs must read them
   * from here: a deletion sent as `cmd` is one all the same. A second pass changes nothing.
   */
  normalizeArgs(name: string, args: ToolArgs): ToolArgs {
    const schema = this.tools.get(name)?.inputSchema
    return schema ? (normalizeArgs(schema, args) as ToolArgs) : args
  }

  /** What is wrong with normalised arguments; nothing when the tool can take them. */
  checkArgs(name: string, args: ToolArgs): ToolValidationError | undefined {
    const tool = this.tools.get(name)
    if (!tool) return undefined
    const examples = getToolExamples(name, tool.inputSchema.examples)
    const validation = tool.validate(args)
    if (!validation.valid) return ToolValidationError.ofArguments(name, validation.error, examples)
    const errors = checkSchema(tool.inputSchema, args)
    if (errors.length === 0) return undefined
    return ToolValidationError.ofSchema(name, errors, examples)
  }

  async executeTool(name: string, args: ToolArgs, context?: ToolContext): Promise<ToolResult> {
    const tool = this.tools.get(name)
    if (!tool) throw new Error(`工具 "${name}" 不存在`)
    if (!tool.enabled) throw new Error(`工具 "${name}" 已被禁用`)
    const normalized = this.normalizeArgs(name, args)
    const error = this.checkArgs(name, normalized)
    if (error) throw error
    return this.tracked(tool, normalized, context, () => tool.execute(normalized, context))
  }

  private async tracked(
    tool: BaseTool,
    args: ToolArgs,
    context: ToolContext = {},
    call: () => Promise<ToolResult>,
  ): Promise<ToolResult> {
    const { workspacePath: workspace, allowedPaths = [], taskId = '', callId = '', onChanges } = context
    if (!this.tracker || !onChanges || !workspace) return call()
    const { mayWriteAnything, writes, deletes, named = [] } = tool.effects(args, context)
    if (!mayWriteAnything) return call()
    const folders = [workspace, ...allowedPaths]
    const end = await this.tracker.begin({
      ...{ taskId, toolName: tool.name, toolCallId: callId },
      folders,
      named: [...writes, ...deletes, ...named],
    })
    let note: string | undefined
    const finish = async () => {
      const { forget, ...changes } = await end()
      note = heldNote(changes.changes.reduce((sum, { heldBytes = 0 }) => sum + heldBytes, 0))
      void onChanges(changes).then(forget)
    }
    const result = await call().finally(finish)
    if (!note || typeof result === 'string') return result
    return { ...result, note: result.note ? `${String(result.note)}\n${note}` : note }
  }
}
