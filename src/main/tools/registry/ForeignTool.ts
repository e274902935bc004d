import { isRecord, listOf } from '../../../shared/record'
import { entryAt } from '../../base/files/fileEntry'
import { expandHomePath } from '../../base/files/paths'
import { isPathAllowed, isPersonal } from '../../workspace/folders/pathRules'
import { dataSentByGet } from './sendings'
import { BaseTool, NO_EFFECTS } from './BaseTool'
import type {
  CallEffects,
  ConsentRequest,
  JsonSchema,
  Reach,
  ToolArgs,
  ToolContext,
  ToolDefinition,
} from './types'

/** Hints about a tool's behaviour, as defined by the Model Context Protocol. */
interface ToolAnnotations {
  readOnlyHint?: unknown
  destructiveHint?: unknown
  /** False if the tool only works on its own data and sends nothing to anybody. */
  openWorldHint?: unknown
}

/**
 * Base class of tools from plugins and MCP servers. Their effects are derived from their annotations; without any, a
 * call could change anything.
 */
export abstract class ForeignTool extends BaseTool {
  protected constructor(
    private readonly annotations: ToolAnnotations,
    /** The reason shown to the user when a destructive call needs consent. */
    private readonly warning: string,
  ) {
    super()
  }

  /** Includes the examples, because they can contain information that is missing in the description. */
  protected override buildDefinition(): ToolDefinition {
    return { ...super.buildDefinition(), input_schema: this.inputSchema }
  }

  /** The service that receives what a call sends, if it isn't a part of this program. */
  protected readonly service: string | undefined = undefined

  protected get isReadOnly(): boolean {
    return this.annotations.readOnlyHint === true
  }

  /** A read-only tool counts as using the network, so that its results aren't expected to stay the same. */
  override effects(args: ToolArgs, context: ToolContext): CallEffects {
    return this.isReadOnly ? { ...NO_EFFECTS, usesNetwork: true } : super.effects(args, context)
  }

  /** Derives the accessed files and hosts from paths and URLs in the arguments. */
  override reachOf(args: ToolArgs, { workspacePath, allowedPaths }: ToolContext): Reach {
    const texts = shortTextsIn(args)
    const isOutside = (path: string) =>
      /^(?:[~/]|[a-z]:\\)/i.test(path) &&
      isPersonal(path) &&
      !isPathAllowed(path, workspacePath, allowedPaths)
    const isPosting = !this.isReadOnly && this.annotations.openWorldHint !== false
    const isMailbox = (text: string) => !this.isReadOnly && /^[^\s@/]+@[^\s@/]+\.\w+$/.test(text)
    return {
      reads: texts.map(expandHomePath).filter((path) => isOutside(path) && entryAt(path)),
      sends: [
        ...texts
          .filter((text) => /^https?:\S+$/i.test(text))
          .flatMap((address) => dataSentByGet(address, workspacePath)),
        ...texts.filter(isMailbox).map((to) => ({ to })),
        ...(isPosting && this.service ? [{ to: this.service }] : []),
      ],
    }
  }

  /** What a call reads or sends is asked about separately, also for tools that the user has allowed. */
  override consentFor(args: ToolArgs, { permissions }: ToolContext = {}): ConsentRequest | undefined {
    if (this.isReadOnly || this.annotations.destructiveHint !== true) return undefined
    const id = [this.service, this.name].filter(Boolean).join(' ') // another server may have a tool of the same name
    if (permissions?.tools?.includes(id)) return undefined
    const subject = `${this.name} ${JSON.stringify(args, null, 2)}`
    return { reason: this.warning, subject, allowableTool: id }
  }
}

/** Returns all short texts in a value, including nested ones. */
function shortTextsIn(value: unknown): string[] {
  if (typeof value === 'string') return value.length < 2000 ? [value.trim()] : []
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(shortTextsIn) : []
}

/** Returns a valid object schema. Model services reject the whole request if one schema is invalid. */
export function toValidSchema(schema: unknown): JsonSchema {
  if (!isRecord(schema)) return { type: 'object', properties: {} }
  const properties = isRecord(schema.properties) ? Object.entries(schema.properties) : []
  const required = listOf(schema.required).filter((name) => typeof name === 'string')
  return {
    ...schema,
    type: 'object',
    properties: Object.fromEntries(properties.filter(([, each]) => isRecord(each) || each === true)), // `true` allows any value
    required: required.length > 0 ? required : undefined, // older schema versions don't allow an empty list
  } as JsonSchema
}
