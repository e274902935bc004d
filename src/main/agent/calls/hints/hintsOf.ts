import type { BatchSurroundings } from '../BatchSurroundings'
import { hintsAfterBatch, patience } from './hintsAfterBatch'
import { relatedFiles } from './relatedFiles'

/** What the model is told behind the answers of a batch, which has a line for each failure; the user gets one for each advice. */
export async function hintsOf(
  around: Omit<BatchSurroundings, 'isWrittenAgain'>,
  latestErrors: string[],
): Promise<string[]> {
  const { task, memory, stream, trace } = around
  const { writes, pollutingCalls } = trace
  const files = [...new Set(writes.map(({ path }) => path))]
  const findings = memory.projectChecks.take(files)
  memory.projectChecks.begin(files, task.workspacePath)
  const relatives = await relatedFiles(files, around)
  const messages = [...(findings.length > 0 ? [findingsText(findings)] : []), ...relatives]
  if (latestErrors.length + pollutingCalls === 0) {
    memory.consecutiveErrors = Math.max(0, memory.consecutiveErrors - 1)
    return messages
  }
  const consecutiveErrors = ++memory.consecutiveErrors
  if (consecutiveErrors >= patience) memory.consecutiveErrors = 0
  const advice = hintsAfterBatch({
    errorHistory: memory.errorHistory,
    latestErrors,
    consecutiveErrors,
    pollutingCalls,
    lastTool: memory.recentToolCalls.findLast(({ success }) => !success)?.name ?? '',
  })
  for (const notice of advice.notices) stream.emitOperation(notice)
  return [...messages, ...advice.messages]
}

const findingsText = (findings: string[]) =>
  `项目自身的检查工具对刚才写入的文件有这些意见（文件已写入；后续改动可能已经解决）：\n${findings.map((line) => `- ${line}`).join('\n')}`
