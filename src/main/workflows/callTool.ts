import { messageOf } from '../../shared/result'
import type { DesktopShell } from '../desktop/DesktopShell'
import { isSuccess } from '../tools/registry/isSuccess'
import { questionAbout } from '../tools/consent/questionAbout'
import type { ToolRegistry } from '../tools/registry/ToolRegistry'
import type {
  ConsentRequest,
  EarlierCall,
  Permissions,
  ToolArgs,
  ToolContext,
  ToolResult,
} from '../tools/registry/types'
import { withToolTimeout } from '../tools/registry/withToolTimeout'
import { outputFolderOf } from '../workspace/folders/outputFolder'

export interface ToolServices {
  toolRegistry: ToolRegistry
  shell: Pick<DesktopShell, 'messageBox'>
}

/** The run and node that call a tool. */
export interface CallSite {
  runId: string
  nodeId: string
  workspacePath: string
  signal: AbortSignal
  /** The previous calls of the run. Files that they have created can be deleted without asking. */
  earlierCalls: EarlierCall[]
  /** What the user has allowed for this run. */
  permissions: Permissions
  /** The texts of the workflow itself: the user knows the places that these name. */
  said: readonly string[]
  /** The repositories to which the folder could be pushed when the run began. */
  repositories: Promise<string[]>
}

export interface ToolOutcome {
  result: ToolResult
  /** Further changes in addition to the file in the result, in the format of `agent.undoChanges`. */
  changes: { filePath: string; backupId?: string }[]
  /** The reason if the call has failed. */
  error?: string
}

/**
 * Calls a tool like the agent does: after asking for consent if needed, with a time limit, and with a backup of its
 * changes.
 */
export async function callTool(
  name: string,
  parameters: ToolArgs,
  { toolRegistry, shell }: ToolServices,
  { runId, nodeId, workspacePath, signal, earlierCalls, permissions, said, repositories }: CallSite,
): Promise<ToolOutcome> {
  const tool = toolRegistry.getTool(name)
  if (!tool) throw new Error(`工具 "${name}" 不存在`)
  const args = toolRegistry.normalizeArgs(name, parameters)
  const problem = toolRegistry.checkArgs(name, args)
  if (problem) throw problem

  const changes: ToolOutcome['changes'] = []
  const context: ToolContext = {
    workspacePath,
    outputDir: outputFolderOf(workspacePath),
    taskId: runId,
    callId: nodeId,
    earlierCalls,
    permissions,
    async onChanges(found) {
      changes.push(...found.changes.map(({ path: filePath, backupId }) => ({ filePath, backupId })))
    },
  }
  const known = { said, repositories: await repositories }
  const question = await questionAbout({ tool, args, context }, known)
  if (question && !(await isAllowed(question, shell))) throw new Error(`没有得到同意：${question.reason}`)
  for (const kind of ['reads', 'changes', 'hosts'] as const)
    permissions[kind].push(...(question?.permits?.[kind] ?? []))
  signal.throwIfAborted()

  const timestamp = Date.now()
  const result = await withToolTimeout(tool, signal, (signal) =>
    toolRegistry.executeTool(name, args, { ...context, signal }),
  ).catch((error: unknown): ToolResult => ({ success: false, error: messageOf(error) }))
  earlierCalls.push({ timestamp, duration: Date.now() - timestamp })
  return { result, changes, error: errorIn(result) }
}

async function isAllowed(question: ConsentRequest, shell: ToolServices['shell']): Promise<boolean> {
  const { reason, subject, folder, deletes = [] } = question
  const detail = [subject, ...(folder ? [`在 ${folder}`] : []), ...deletes.map(({ name }) => name)].join('\n')
  return (await shell.messageBox({ text: reason, detail, buttons: ['取消', '运行'] })) === 1
}

function errorIn(result: ToolResult): string | undefined {
  if (typeof result === 'string' || isSuccess(result)) return undefined
  const { error, stderr, exitCode } = result
  return (
    ([error, stderr].find((text) => typeof text === 'string' && text !== '') as string) ??
    `退出码 ${exitCode}`
  )
}
