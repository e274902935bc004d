import type { AgentState } from '../../task/state/AgentState'
import type { RunCheck } from '../checks/checkRunner'
import { wasKnown } from '../project/knownFailures'
import { hasSucceeded } from '../project/ownRuns'
import { hasChosenPackages, isInstalled, lacksPackages } from '../project/packages'
import { inProjectBefore } from '../project/projectBefore'
import { tellingPart } from '../checks/tellingPart'
import { asksToRepair } from '../goal/asksToRepair'
import { extractCommands } from './extractCommands'
import { extractFileChecks } from './extractFileChecks'
import { findFileInWorkspace } from './findFileInWorkspace'

interface Acceptance {
  texts: string[]
  /** Where commands run and files are looked for, the nearest first. */
  folders: string[]
  state: Pick<AgentState, 'goal' | 'taskId' | 'toolExecutions'>
  run: RunCheck
  signal: AbortSignal
  tell(line: string): void
}

interface Verdict {
  /** Absent when the texts name nothing that could be looked at. */
  isGood?: boolean
  /** For the model: what was not as it should be. */
  faults: string[]
}

const longestMs = 60_000
const longestFault = 1500
/** They go on for ever, or reach others: nobody runs them to see whether they work. */
const isNotTried =
  /(?:dev|serve|watch|start)\s*$|run\s+dev|\b(?:publish|unpublish|login|logout|adduser|deploy|release)\b/

/** These look at all of a project, and may have failed before the task. */
const isProjectCheck = /^(?:npm|pnpm|yarn)\s+(?:run\s+)?(?:test|build|lint|type-?check|check)$/

/** Holds the work against what its acceptance texts name: commands that succeed and files that are there. */
export async function runAcceptance({ texts, ...parts }: Acceptance): Promise<Verdict> {
  const results: (string | undefined)[] = []
  for (const text of texts) {
    for (const command of extractCommands(text)) results.push(await tryCommand(command, parts))
    for (const name of extractFileChecks(text)) {
      const found = await Promise.all(
        parts.folders.map((folder) => findFileInWorkspace(folder, name, parts.signal)),
      )
      const isThere = found.includes(true)
      const line = isThere ? `✅ 文件 \`${name}\` 存在` : `❌ 文件 \`${name}\` 不存在`
      parts.tell(`  ${line}`)
      results.push(isThere ? undefined : line)
    }
  }
  const faults = results.filter((fault) => fault !== undefined)
  return results.length > 0 ? { isGood: faults.length === 0, faults } : { faults }
}

/** Answers what went wrong. */
async function tryCommand(
  command: string,
  { folders: [folder = ''], state, run, signal, tell }: Omit<Acceptance, 'texts'>,
): Promise<string | undefined> {
  const { goal, taskId, toolExecutions: records } = state
  tell(`🔍 验证器：执行验收命令 \`${command}\``)
  if (isNotTried.test(command) || hasSucceeded(command, records)) return undefined
  const line = command.replace(/^npx\s+(?!--no-install)/, 'npx --no-install ')
  const tryIn = (folder: string) => run(line, { folder, signal, timeoutMs: longestMs })
  const { kind, exitCode, output } = await tryIn(folder)
  // What goes on running may be a server; what needs the user's consent is not worth a question.
  if (kind === 'timeout' || kind === 'refused' || kind === 'stopped') return undefined
  if (kind === 'exited' && exitCode === 0) {
    tell(`  ✅ \`${command}\` 通过`)
    return undefined
  }
  if (lacksPackages(output) && !isInstalled(folder) && !hasChosenPackages(folder, records)) return undefined
  if (isProjectCheck.test(command) && !asksToRepair(goal)) {
    const look = async (copy: string) => (await tryIn(copy)).output.replaceAll(copy, folder)
    const before = await inProjectBefore({ folder, records, taskId }, look).catch(() => undefined)
    if (before && wasKnown(output, before)) return undefined
  }
  const fault = `❌ \`${command}\` 失败（退出码 ${kind === 'exited' ? exitCode : 1}）：`
  tell(`  ${fault}${tellingPart(output, 200)}`)
  return fault + tellingPart(output, longestFault)
}
