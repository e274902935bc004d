import { messageOf } from '../../shared/result'
import type { DesktopShell } from '../desktop/DesktopShell'
import { isSuccess } from '../tools/registry/isSuccess'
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

/** The run and the node that a tool is called for. */
export interface CallPlace {
  runId: string
  nodeId: string
  workspacePath: string
  signal: AbortSignal
  /** The calls of the run so far: what they have made may be deleted without a question. */
  earlierCalls: EarlierCall[]
  /** What the user has allowed in this run. */
  permissions: Permissions
}

export interface ToolOutcome {
  result: ToolResult
  /** What the call has changed beside the file that its result names, as `agent.undoChanges` takes it. */
  changes: { filePath: string; backupId?: string }[]
  /** Why it has failed. */
  error?: string
}

/** Calls a tool as the agent does: with the user's consent, within its time, and so that its changes can be undone. */
export async function callTool(
  name: string,
  parameters: ToolArgs,
  { toolRegistry, shell }: ToolServices,
  { runId, nodeId, workspacePath, signal, earlierCalls, permissions }: CallPlace,
): Promise<ToolOutcome> {
  const tool = toolRegistry.getTool(name)
  if (!tool) throw new Error(`工具 "${name}" 不存在`)
  const args = toolRegistry.normalizeArgs(name, parameters)
  const problem = toolRegistry.checkArgs(name, args)
  if (problem) throw problem

  const changes: ToolOutcome['changes'] = []
  const context: ToolContext = {
    ...{
      workspacePath,
      outputDir: outputFolderOf(workspacePath),
      taskId: runId,
      callId: nodeId,
      earlierCalls,
      permissions,
    },
    async onChanges(found) {
      changes.push(...found.changes.map(({ path: filePath, backupId }) => ({ filePath, backupId })))
    },
  }
  const question = await tool.consentFor(args, context)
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
