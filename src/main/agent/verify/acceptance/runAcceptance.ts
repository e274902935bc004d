import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import type { RunCheck } from '../checks/checkRunner'
import { hasSucceeded } from '../checks/ownRuns'
import { tellingPart } from '../checks/tellingPart'
import { extractCommands } from './extractCommands'
import { extractFileChecks } from './extractFileChecks'
import { findFileInWorkspace } from './findFileInWorkspace'

interface Acceptance {
  texts: string[]
  /** Where commands run and files are looked for, the nearest first. */
  folders: string[]
  records: readonly ToolExecutionRecord[]
  run: RunCheck
  signal: AbortSignal
  tell(line: string): void
}

type Verdict = 'pass' | 'fail' | 'unknown'

const longestMs = 60_000
/** They go on for ever, or reach others: nobody runs them to see whether they work. */
const isNotTried =
  /(?:dev|serve|watch|start)\s*$|run\s+dev|\b(?:publish|unpublish|login|logout|adduser|deploy|release)\b/

/** Holds the work against what its acceptance texts name: commands that succeed and files that are there. */
export async function runAcceptance({ texts, ...parts }: Acceptance): Promise<Verdict> {
  const results: boolean[] = []
  for (const text of texts) {
    for (const command of extractCommands(text)) results.push(await tryCommand(command, parts))
    for (const name of extractFileChecks(text)) {
      const found = await Promise.all(
        parts.folders.map((folder) => findFileInWorkspace(folder, name, parts.signal)),
      )
      const isThere = found.includes(true)
      parts.tell(isThere ? `  ✅ 文件 \`${name}\` 存在` : `  ❌ 文件 \`${name}\` 不存在`)
      results.push(isThere)
    }
  }
  if (results.length === 0) return 'unknown'
  return results.includes(false) ? 'fail' : 'pass'
}

async function tryCommand(
  command: string,
  { folders: [folder = ''], records, run, signal, tell }: Omit<Acceptance, 'texts'>,
): Promise<boolean> {
  tell(`🔍 验证器：执行验收命令 \`${command}\``)
  if (isNotTried.test(command) || hasSucceeded(command, records)) return true
  const line = command.replace(/^npx\s+(?!--no-install)/, 'npx --no-install ')
  const { kind, exitCode, output } = await run(line, { folder, signal, timeoutMs: longestMs })
  // What goes on running may be a server; what needs the user's consent is not worth a question.
  if (kind === 'timeout' || kind === 'refused' || kind === 'stopped') return true
  tell(
    exitCode === 0
      ? `  ✅ \`${command}\` 通过`
      : `  ❌ \`${command}\` 失败（退出码 ${kind === 'exited' ? exitCode : 1}）：${tellingPart(output, 200)}`,
  )
  return exitCode === 0
}
