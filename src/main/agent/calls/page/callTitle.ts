/*
 * Joins the tool's label, or a fallback with the call's name, to the first line of what the call
 * works on.
 */
import { describeCallTarget } from '../../../../shared/agent/describeCallTarget'
import type { BaseTool } from '../../../tools/registry/BaseTool'
import type { ToolArgs, ToolContext } from '../../../tools/registry/types'

const maxObjectLength = 60

/** Returns a short title for a call, such as "写入 index.html". */
export function callTitle(
  name: string,
  tool: Pick<BaseTool, 'display'> | undefined,
  args: ToolArgs,
  { workspacePath }: Pick<ToolContext, 'workspacePath'>,
): string {
  const [firstLine = ''] = describeCallTarget(args, workspacePath).trim().split('\n')
  // A line of 61 characters becomes its first 60 and the ellipsis; one of exactly 60 stays whole.
  const object = firstLine.length > maxObjectLength ? `${firstLine.slice(0, maxObjectLength)}…` : firstLine
  return `${tool?.display?.label ?? `使用 ${name}`} ${object}`.trim()
}
