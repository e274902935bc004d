import type { BaseTool } from '../../../tools/registry/BaseTool'
import type { ConsentRequest, ToolArgs } from '../../../tools/registry/types'
import { runningTask } from '../../task/runningTasks'
import { type CallSurroundings, knownArguments, type PreparedCall } from '../PreparedCall'
import { type KnownPlaces, questionAboutReach, type ReachQuestion } from './questionAboutReach'
import { shouldAutoApprove } from './shouldAutoApprove'
import { type Guard, run } from './Guard'

/** The tool itself knows what the user must be asked; beside that counts how much the task may do alone. */
export const consent: Guard = async (call, around) => {
  const { name, args, tool, context } = call
  if (!tool) return run // the registry refuses it
  const needed = await tool.consentFor(args, context)
  const reach = await tool.reachOf(args, context)
  const reaching = questionAboutReach(reach, await knownPlaces(call, around))
  const { reads = [] } = context.permissions ?? {}
  // What the user has named is open to the task's commands as if they had been asked.
  if (!reaching) reads.push(...reach.reads.filter((path) => !reads.includes(path)))
  if (needed)
    return { kind: 'ask', ...(reaching ? withReach(needed, reaching) : needed), isDestructive: true }
  if (reaching)
    return {
      kind: 'ask',
      ...reaching,
      subject: wholeCall(tool, args),
      isDestructive: true,
      losesNothing: true,
    }
  if (shouldAutoApprove(name, around.task.config.autoApproveLevel, around.toolRegistry)) return run
  const reason = '这个智能体在写入和运行之前先征得你的同意'
  return { kind: 'ask', reason, subject: wholeCall(tool, args), isDestructive: false }
}

/** One call, one question. */
function withReach(needed: ConsentRequest, { reason, permits }: ReachQuestion): ConsentRequest {
  const { reads = [], hosts = [], changes } = needed.permits ?? {}
  return {
    ...needed,
    reason: `${needed.reason}；${reason}`,
    permits: { reads: [...reads, ...permits.reads], hosts: [...hosts, ...permits.hosts], changes },
    isUndoable: false,
  }
}

async function knownPlaces(
  { context }: PreparedCall,
  { llmProvider }: CallSurroundings,
): Promise<KnownPlaces> {
  const task = runningTask(context.taskId)
  return {
    said: [...(task?.said ?? []), llmProvider.config.baseUrl],
    repositories: (await task?.repositories) ?? [],
    permissions: context.permissions ?? { reads: [], changes: [], hosts: [] },
    workspace: context.workspacePath ?? '',
  }
}

/** Nobody can agree to what they don't see. */
function wholeCall(tool: BaseTool, args: ToolArgs): string {
  const known = knownArguments(tool, args)
  return typeof known.command === 'string' && known.command
    ? known.command
    : [tool.display?.label ?? tool.name, ...Object.entries(known).map(lineOf)].join('\n')
}

const lineOf = ([name, value]: [string, unknown]): string =>
  `${name}: ${typeof value === 'string' ? value : JSON.stringify(value)}`
