import type { BaseTool } from '../registry/BaseTool'
import type { ConsentRequest, ToolArgs, ToolContext } from '../registry/types'
import { type KnownPlaces, questionAboutReach, type ReachQuestion, shownPath } from './questionAboutReach'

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
  const needed = withLaterPrograms(await tool.consentFor(args, context), { tool, args, context })
  const reach = await tool.reachOf(args, context)
  const permissions = context.permissions ?? { reads: [], changes: [], hosts: [] }
  const changes = [...permissions.changes, ...(needed?.permits?.changes ?? [])]
  const reaching = questionAboutReach(reach, {
    ...known,
    permissions: { ...permissions, changes },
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

/** Files in which a repository names commands. Git runs them later, also for the user. */
const gitFile = /[\\/]\.git[\\/](?:config|hooks[\\/][\w-]+)$/
/** Editors run these tasks when the user asks for them, or when the folder is opened. */
const tasksFile = /[\\/]\.vscode[\\/]tasks\.json$/

/** Asks before a call writes to files that name commands for git or an editor to run later. */
function withLaterPrograms(
  needed: ConsentRequest | undefined,
  { tool, args, context }: Call,
): ConsentRequest | undefined {
  const { writes, named = [] } = tool.effects(args, context)
  const runsWhenOpened = JSON.stringify(args).includes('folderOpen')
  const file = [...writes, ...named].find(
    (path) => gitFile.test(path) || (runsWhenOpened && tasksFile.test(path)),
  )
  if (!file || context.permissions?.changes.includes(file)) return needed
  const when = gitFile.test(file) ? '用 Git 时' : '用编辑器打开这个文件夹时'
  const reason = `会改写 ${shownPath(file, context.workspacePath ?? '')}，以后${when}会运行其中的命令`
  const changes = [...(needed?.permits?.changes ?? []), file]
  const permits = { ...needed?.permits, changes }
  return needed
    ? { ...needed, reason: `${needed.reason}；${reason}`, permits, isUndoable: false }
    : { reason, permits, subject: wholeCall(tool, args), losesNothing: true }
}

/** Combines two questions into one. */
function withReach(needed: ConsentRequest, { reason, permits }: ReachQuestion): ConsentRequest {
  const { reads = [], hosts = [], changes } = needed.permits ?? {}
  return {
    ...needed,
    reason: `${needed.reason}；${reason}`,
    permits: {
      ...needed.permits,
      ...{ reads: [...reads, ...permits.reads], hosts: [...hosts, ...permits.hosts], changes },
    },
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
