import type { BaseTool } from '../registry/BaseTool'
import type { ConsentRequest, ToolArgs, ToolContext } from '../registry/types'
import { type KnownPlaces, questionAboutReach, type ReachQuestion } from './questionAboutReach'

interface Call {
  tool: BaseTool
  args: ToolArgs
  context: ToolContext
}

/**
 * Returns what the user must be asked before a call runs, whoever makes it; undefined if nothing is lost by it, and it
 * reads and sends nothing that the user doesn't know of.
 */
export async function questionAbout(
  { tool, args, context }: Call,
  known: Pick<KnownPlaces, 'said' | 'repositories'>,
): Promise<ConsentRequest | undefined> {
  const needed = await tool.consentFor(args, context)
  const reach = await tool.reachOf(args, context)
  const reaching = questionAboutReach(reach, {
    ...known,
    permissions: context.permissions ?? { reads: [], changes: [], hosts: [] },
    workspace: context.workspacePath ?? '',
  })
  if (!reaching) {
    context.permissions?.reads.push(...reach.reads) // the user has named them, or allowed them before
    return needed
  }
  return needed
    ? withReach(needed, reaching)
    : { ...reaching, subject: wholeCall(tool, args), losesNothing: true }
}

/** Combines both into one question. */
function withReach(needed: ConsentRequest, { reason, permits }: ReachQuestion): ConsentRequest {
  const { reads = [], hosts = [], changes } = needed.permits ?? {}
  return {
    ...needed,
    reason: `${needed.reason}；${reason}`,
    permits: { reads: [...reads, ...permits.reads], hosts: [...hosts, ...permits.hosts], changes },
    isUndoable: false,
  }
}

/** Returns the whole text of a call, because nobody can agree to what they don't see. */
export function wholeCall(tool: BaseTool, args: ToolArgs): string {
  const known = knownArguments(tool, args)
  return typeof known.command === 'string' && known.command
    ? known.command
    : [tool.display?.label ?? tool.name, ...Object.entries(known).map(lineOf)].join('\n')
}

const lineOf = ([name, value]: [string, unknown]): string =>
  `${name}: ${typeof value === 'string' ? value : JSON.stringify(value)}`

/** Returns only the arguments that the tool reads: a model may add a harmless command to a deletion. */
export function knownArguments(tool: BaseTool | undefined, args: ToolArgs): ToolArgs {
  const known = tool?.inputSchema.properties ?? {}
  if (Object.keys(known).length === 0) return args
  return Object.fromEntries(Object.entries(args).filter(([name]) => Object.hasOwn(known, name)))
}
