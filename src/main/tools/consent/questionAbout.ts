import type { BaseTool } from '../registry/BaseTool'
import type { ConsentRequest, ToolArgs, ToolContext } from '../registry/types'
import { type KnownPlaces, questionAboutReach, type ReachQuestion } from './questionAboutReach'

interface Call {
  tool: BaseTool
  args: ToolArgs
  context: ToolContext
}

/**
 * Returns the question to ask the user before a call runs, for calls of both the agent and workflows. Returns
 * undefined if the call loses nothing and only accesses files and hosts that the user knows of.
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

/** Combines two questions into one. */
function withReach(needed: ConsentRequest, { reason, permits }: ReachQuestion): ConsentRequest {
  const { reads = [], hosts = [], changes } = needed.permits ?? {}
  return {
    ...needed,
    reason: `${needed.reason}；${reason}`,
    permits: { reads: [...reads, ...permits.reads], hosts: [...hosts, ...permits.hosts], changes },
    isUndoable: false,
  }
}

/** Returns the complete text of a call, because the user can only agree to what they see. */
export function wholeCall(tool: BaseTool, args: ToolArgs): string {
  const known = knownArguments(tool, args)
  return typeof known.command === 'string' && known.command
    ? known.command
    : [tool.display?.label ?? tool.name, ...Object.entries(known).map(lineOf)].join('\n')
}

const lineOf = ([name, value]: [string, unknown]): string =>
  `${name}: ${typeof value === 'string' ? value : JSON.stringify(value)}`

/** Returns only the arguments that the tool uses, because a model could add a harmless command to a deletion. */
export function knownArguments(tool: BaseTool | undefined, args: ToolArgs): ToolArgs {
  const known = tool?.inputSchema.properties ?? {}
  if (Object.keys(known).length === 0) return args
  return Object.fromEntries(Object.entries(args).filter(([name]) => Object.hasOwn(known, name)))
}
