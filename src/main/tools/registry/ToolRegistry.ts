import type { ToolListEntry } from '../../../shared/tools'
import type { ChangeTracker } from '../../workspace/history/ChangeTracker'
import { keptCopiesNote } from '../../workspace/history/keptCopiesNote'
import type { BaseTool } from './BaseTool'
import { normalizeArgs } from './normalizeArgs'
import { checkSchema, ToolValidationError } from './schemaCheck'
import { getToolExamples } from './toolExamples'
import { ALWAYS_OFFERED_TOOLS } from './toolNames'
import type { SecurityLevel, ToolArgs, ToolContext, ToolDefinition, ToolResult } from './types'

/** All tools that the agent can call, by name and in order of registration. */
export class ToolRegistry {
  private readonly tools = new Map<string, BaseTool>()

  /** Without a `tracker`, changes made by commands can't be undone. */
  constructor(private readonly tracker?: ChangeTracker) {}

  /** Adds a tool, or replaces the one with the same name. */
  registerTool(tool: BaseTool): void {
    this.tools.set(tool.name, tool)
  }

  unregisterTool(name: string): void {
    this.tools.delete(name)
  }

  getTool(name: string): BaseTool | undefined {
    return this.tools.get(name)
  }

  /** Returns all tools, including disabled ones. */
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

  /** Returns the definitions of the enabled tools, as sent to models. */
  getToolDefinitions(): ToolDefinition[] {
    return [...this.tools.values()].filter((tool) => tool.enabled).map((tool) => tool.definition)
  }

  getSecurityLevel(name: string): SecurityLevel {
    return this.tools.get(name)?.securityLevel ?? 'high'
  }

  /**
   * Returns the arguments with the names and types that the tool expects. Any check of a call before it runs has to
   * use these, because a command sent as `cmd` is executed, too. Normalizing twice has no further effect.
   */
  normalizeArgs(name: string, args: ToolArgs): ToolArgs {
    const schema = this.tools.get(name)?.inputSchema
    return schema ? (normalizeArgs(schema, args) as ToolArgs) : args
  }

  /** Validates normalized arguments. Returns undefined if they are valid. */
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
    return this.runTracked(tool, normalized, context, () => tool.execute(normalized, context))
  }

  private async runTracked(
    tool: BaseTool,
    args: ToolArgs,
    context: ToolContext = {},
    call: () => Promise<ToolResult>,
  ): Promise<ToolResult> {
    const { workspacePath: workspace, allowedPaths = [], taskId = '', callId = '', onChanges } = context
    if (!this.tracker || !onChanges || !workspace) return call()
    const effects = tool.effects(args, context)
    const { canWriteAnything, writes, deletes, named = [], removes, changesOnlyNamed } = effects
    if (!canWriteAnything) return call()
    const folders = [workspace, ...allowedPaths]
    const end = await this.tracker.begin({
      ...{ taskId, toolName: tool.name, toolCallId: callId },
      folders,
      named: [...writes, ...deletes, ...named],
      deleted: removes,
      changesOnlyNamed,
    })
    let note: string | undefined
    const finish = async () => {
      const { forget, ...changes } = await end()
      note = keptCopiesNote(changes.changes.reduce((sum, { heldBytes = 0 }) => sum + heldBytes, 0))
      void onChanges(changes).then(forget)
    }
    const result = await call().finally(finish)
    if (!note || typeof result === 'string') return result
    return { ...result, note: result.note ? `${String(result.note)}\n${note}` : note }
  }
}
