import type { BatchEnvironment } from '../BatchEnvironment'

/** Returns hints for the model that follow the results of a batch. */
export function hintsOf({ task, memory, trace }: Omit<BatchEnvironment, 'isWrittenAgain'>): string[] {
  const files = [...new Set(trace.writes.map(({ path }) => path))]
  const findings = memory.projectChecks.take(files)
  memory.projectChecks.begin(files, task.workspacePath)
  return findings.length > 0 ? [findingsText(findings)] : []
}

const findingsText = (findings: string[]) =>
  `项目自身的检查工具对刚才写入的文件有这些意见（文件已写入；后续改动可能已经解决）：\n${findings.map((line) => `- ${line}`).join('\n')}`
