import { isRecord, listOf } from '../../../shared/record'
import { entryAt } from '../../base/files/fileEntry'
import { expandHomePath } from '../../base/files/paths'
import { isPathAllowed, isPersonal } from '../../workspace/folders/pathRules'
import { sentByVisit } from '../web/sendings'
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

/** What others say of a tool, as in the Model Context Protocol. */
export interface ToolAnnotations {
  readOnlyHint?: unknown
  destructiveHint?: unknown
}

/** A tool that the program doesn't know: it is what it says of itself, and of one that says nothing all may be expected. */
export abstract class ForeignTool extends BaseTool {
  protected constructor(
    private readonly annotations: ToolAnnotations,
    /** Asks for consent to a call that may destroy something. */
    private readonly warning: string,
  ) {
    super()
  }

  /** Its maker's examples may say what nothing else does. */
  protected override define(): ToolDefinition {
    return { ...super.define(), input_schema: this.inputSchema }
  }

  protected get isReadOnly(): boolean {
    return this.annotations.readOnlyHint === true
  }

  /** What one that only reads has found may change by itself, as all beyond this program does. */
  override effects(args: ToolArgs, context: ToolContext): CallEffects {
    return this.isReadOnly ? { ...NO_EFFECTS, usesNetwork: true } : super.effects(args, context)
  }

  /** Whoever made it, an address or a path among its arguments says where it goes. */
  override reachOf(args: ToolArgs, { workspacePath, allowedPaths }: ToolContext): Reach {
    const texts = textsIn(args)
    const isOutside = (path: string) =>
      /^(?:[~/]|[a-z]:\\)/i.test(path) &&
      isPersonal(path) &&
      !isPathAllowed(path, workspacePath, allowedPaths)
    const isMailbox = (text: string) => !this.isReadOnly && /^[^\s@/]+@[^\s@/]+\.\w+$/.test(text)
    return {
      reads: texts.map(expandHomePath).filter((path) => isOutside(path) && entryAt(path)),
      sends: [
        ...texts.filter((text) => /^https?:\/\/\S+$/i.test(text)).flatMap(sentByVisit),
        ...texts.filter(isMailbox).map((to) => ({ to })),
      ],
    }
  }

  override consentFor(args: ToolArgs): ConsentRequest | undefined {
    if (this.isReadOnly || this.annotations.destructiveHint !== true) return undefined
    return { reason: this.warning, subject: `${this.name} ${JSON.stringify(args, null, 2)}` }
  }
}

/** Short texts, however deep they stand. */
function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return value.length < 2000 ? [value.trim()] : []
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(textsIn) : []
}

/** Model services refuse a whole request for one schema that describes no object. */
export function soundSchema(schema: unknown): JsonSchema {
  if (!isRecord(schema)) return { type: 'object', properties: {} }
  const properties = isRecord(schema.properties) ? Object.entries(schema.properties) : []
  const required = listOf(schema.required).filter((name) => typeof name === 'string')
  return {
    ...schema,
    type: 'object',
    properties: Object.fromEntries(properties.filter(([, each]) => isRecord(each) || each === true)), // true: anything
    required: required.length > 0 ? required : undefined, // older rules allow no empty list
  } as JsonSchema
}
