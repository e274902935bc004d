import { resolve } from 'node:path'
import type { BackupDiff } from '../../../shared/agent/work'
import { isRecord } from '../../../shared/record'
import { expandHomePath } from '../../base/files/paths'
import { folderOfRelativePath } from '../../workspace/folders/pathRules'
import { getToolNotes } from './toolExamples'
import { FILE_WRITE_TOOLS } from './toolNames'
import type {
  CallEffects,
  ConsentRequest,
  JsonSchema,
  Reach,
  SecurityLevel,
  ToolArgs,
  ToolContext,
  ToolDefinition,
  ToolDisplay,
  ToolResult,
} from './types'

/** What has to be looked up takes its time. */
type MaybePromise<Value> = Value | Promise<Value>

type Validation = { valid: true } | { valid: false; error: string }

/** A call that touches nothing; a tool spreads it and adds what its own calls do. */
export const NO_EFFECTS: Readonly<CallEffects> = {
  reads: [],
  writes: [],
  deletes: [],
  mayWriteAnything: false,
  usesNetwork: false,
}

/** A call that stays in the task's folders and on this machine. */
export const NO_REACH: Readonly<Reach> = { reads: [], sends: [] }

/**
 * Base of every tool. A tool says here all that engine, guards and page must know of it; they never
 * ask for its name, so that a tool of a plugin or a server is treated like our own.
 *
 * `execute` gets arguments that fit `inputSchema`, so a tool may declare them as a `type` (no
 * interface) of its own: `execute(args: { path: string }, context)`. It throws when it fails, with a
 * text that tells the model what to do next.
 */
export abstract class BaseTool {
  abstract readonly name: string
  abstract readonly description: string
  abstract readonly securityLevel: SecurityLevel
  abstract readonly inputSchema: JsonSchema
  readonly enabled: boolean = true
  /** Another tool does the same: a model is offered it only by an agent that names it. */
  readonly isSpare: boolean = false
  /** Its calls are of no use to a model that can't be shown images. */
  readonly needsVision: boolean = false

  /** How the page names and draws a call; without it by the tool's name. */
  readonly display?: ToolDisplay
  /** After this time a call is given up. */
  readonly timeoutMs: number = 90_000
  /** A result's `path` or `files` are finished files for the user: the page offers them at once. */
  readonly makesDocuments: boolean = false
  /** A result's `path` and `shownImages` are images that the model is shown with its next request. */
  readonly showsImages: boolean = false
  /** A result's `content` is the text of the file at its `path`. */
  readonly showsFiles: boolean = false
  /** Its arguments only fit a file that the model has seen as it stands. */
  readonly needsFreshRead: boolean = false
  /** It replaces all that the file held. */
  readonly replacesFiles: boolean = false

  /** Whether its calls leave everything as it is. */
  get onlyReads(): boolean {
    return this.securityLevel === 'low' && !this.makesDocuments
  }

  abstract execute(args: ToolArgs, context?: ToolContext): Promise<ToolResult>

  /** What a call touches. A tool that says nothing counts as one that may write. */
  effects(args: ToolArgs, context: ToolContext): CallEffects {
    const file = FILE_WRITE_TOOLS.has(this.name) && (args.path ?? args.filePath ?? args.file)
    const writes =
      typeof file === 'string'
        ? [resolve(folderOfRelativePath(file, context, 'write'), expandHomePath(file))]
        : []
    return { ...NO_EFFECTS, writes, mayWriteAnything: true, usesNetwork: true }
  }

  /** What the user is asked before a call; nothing when it may run unasked. */
  consentFor(_args: ToolArgs, _context: ToolContext): MaybePromise<ConsentRequest | undefined> {
    return undefined
  }

  /** What a call would change in a text file, where it can be told before. */
  previewOf(_args: ToolArgs, _context: ToolContext): Promise<BackupDiff | undefined> {
    return Promise.resolve(undefined)
  }

  /** What a call reaches beyond the task's folders and this machine: the user is asked once for each such place. */
  reachOf(_args: ToolArgs, _context: ToolContext): MaybePromise<Reach> {
    return NO_REACH
  }

  /** What a call is usually for, in a few words, where that can be known. */
  purposeOf(_args: ToolArgs): string | undefined {
    return undefined
  }

  protected known?: ToolDefinition

  /** Made once: every request of a task offers it again, and its length is counted by it. */
  get definition(): ToolDefinition {
    return (this.known ??= this.define())
  }

  /** Without the examples, which every request would carry: they come with the error when a call doesn't fit. */
  protected define(): ToolDefinition {
    const { examples: _, ...schema } = this.inputSchema
    const description = [this.description, getToolNotes(this.name)].filter(Boolean).join('\n')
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
