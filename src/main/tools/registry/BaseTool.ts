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
  ProjectToTrust,
  Reach,
  SecurityLevel,
  ToolArgs,
  ToolContext,
  ToolDefinition,
  ToolDisplay,
  ToolResult,
} from './types'

/** The methods below can be asynchronous if they need to look something up. */
type MaybePromise<Value> = Value | Promise<Value>

type Validation = { valid: true } | { valid: false; error: string }

/** The effects of a call that changes nothing. Tools spread it and add the effects of their own calls. */
export const NO_EFFECTS: Readonly<CallEffects> = {
  reads: [],
  writes: [],
  deletes: [],
  canWriteAnything: false,
  usesNetwork: false,
}

/** The reach of a call that only uses the task's folders and this machine. */
export const NO_REACH: Readonly<Reach> = { reads: [], sends: [] }

/**
 * Base class of all tools. A tool describes itself with these members, so that the engine, the guards and the page
 * never depend on its name. Tools of plugins and servers are therefore handled like built-in ones.
 *
 * `execute` gets arguments that match `inputSchema`, so a tool can declare their type: `execute(args: { path: string
 * }, context)`. It has to be a `type`, not an `interface`. If the call fails, it throws an error that tells the model
 * what to do next.
 */
export abstract class BaseTool {
  abstract readonly name: string
  abstract readonly description: string
  abstract readonly securityLevel: SecurityLevel
  abstract readonly inputSchema: JsonSchema
  readonly enabled: boolean = true
  /** Whether another tool does the same. Such a tool is only offered by agents that list its name. */
  readonly isOptIn: boolean = false
  /** Whether calls are useless to models that don't support images. */
  readonly needsVision: boolean = false

  /** The label and icon of a call on the page. By default they depend on the tool's name. */
  readonly display?: ToolDisplay
  /** The time limit of a call. */
  readonly timeoutMs: number = 90_000
  /** Whether the `path` or `files` of a result are finished documents, which the page offers to open. */
  readonly makesDocuments: boolean = false
  /** Whether the `path` and `shownImages` of a result are images to attach to the next request to the model. */
  readonly showsImages: boolean = false
  /** Whether the `content` of a result is the text of the file at its `path`. */
  readonly showsFiles: boolean = false
  /** Whether the model must have read the current version of the file before a call. */
  readonly needsFreshRead: boolean = false
  /** Whether a call replaces the whole content of a file. */
  readonly replacesFiles: boolean = false

  /** Whether calls never change anything. */
  get onlyReads(): boolean {
    return this.securityLevel === 'low' && !this.makesDocuments
  }

  abstract execute(args: ToolArgs, context?: ToolContext): Promise<ToolResult>

  /** Returns what a call reads and changes. By default, a call could write any file. */
  effects(args: ToolArgs, context: ToolContext): CallEffects {
    const file = FILE_WRITE_TOOLS.has(this.name) && (args.path ?? args.filePath ?? args.file)
    const writes =
      typeof file === 'string'
        ? [resolve(folderOfRelativePath(file, context, 'write'), expandHomePath(file))]
        : []
    return { ...NO_EFFECTS, writes, canWriteAnything: true, usesNetwork: true }
  }

  /** Returns the question to ask the user before a call, or undefined if no consent is needed. */
  consentFor(_args: ToolArgs, _context: ToolContext): MaybePromise<ConsentRequest | undefined> {
    return undefined
  }

  /** Returns the project that the user has to trust so that the call can do all of its work. */
  projectToTrust(_args: ToolArgs, _context: ToolContext): Promise<ProjectToTrust | undefined> {
    return Promise.resolve(undefined)
  }

  /** Returns the changes that a call would make to a text file, if they are known in advance. */
  previewOf(_args: ToolArgs, _context: ToolContext): Promise<BackupDiff | undefined> {
    return Promise.resolve(undefined)
  }

  /**
   * Returns what a call accesses outside the task's folders and this machine. The user is asked once for each of
   * these.
   */
  reachOf(_args: ToolArgs, _context: ToolContext): MaybePromise<Reach> {
    return NO_REACH
  }

  /** Returns a short description of a call's usual purpose, if there is one. */
  purposeOf(_args: ToolArgs): string | undefined {
    return undefined
  }

  protected cachedDefinition?: ToolDefinition

  /** Cached, because it is part of every request of a task and its length is counted repeatedly. */
  get definition(): ToolDefinition {
    return (this.cachedDefinition ??= this.buildDefinition())
  }

  /**
   * Returns the definition for the model. Examples are left out to keep requests short; they are part of the error
   * message for invalid arguments.
   */
  protected buildDefinition(): ToolDefinition {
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

/**
 * Whether a required argument is missing. An empty text counts as missing unless the schema allows it, as for the
 * content of a new file.
 */
export function isMissing(value: unknown, schema: JsonSchema | undefined): boolean {
  return value === undefined || value === null || (value === '' && schema?.minLength !== 0)
}
