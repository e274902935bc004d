/*
 * Gives a finished task one last build check and, where that fails, has child tasks repair the
 * project. The guards at the top hand the result back untouched when there is nothing to check.
 * After that, check and repair are passed as callbacks to verifyBuildWithRetry, whose outcome is
 * merged into a copy of the result. Both callbacks work with the parent task's stream and abort
 * signal.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { TaskResult } from '../../../shared/agent/requests'
import { messageOf } from '../../../shared/result'
import { runCommand } from '../../tools/commands/runCommand'
import { executeTaskWithSettle } from '../run/executeTask'
import type { TaskRun } from '../task/TaskRun'
import { runInTask } from '../task/runningTasks'
import { passed } from '../verify/checks/CheckResult'
import { checkRunner } from '../verify/checks/checkRunner'
import { verifyProjectBuild } from '../verify/checks/verifyProjectBuild'
import { verifyBuildWithRetry } from '../verify/verifyBuildWithRetry'

/**
 * There is no word boundary in front, so "pnpm run build" matches through its inner "npm run
 * build", while "yarn run build" does not match.
 */
const asksForBuild =
  /构建验证|build\s*验证|(?:npm\s+run|vite|yarn|pnpm|npm)\s+build|electron ?-?builder|运行构建|验证构建|打包验证/i

/** Whether a goal wants the project to be built at the end. */
function requiresBuildVerify(goal: string): boolean {
  return asksForBuild.test(goal)
}

/**
 * The result of a task after its project was built once more, where the goal asks for that and the task's own checks
 * have not done so. What fails is repaired by tasks inside this one.
 */
export async function withVerifiedBuild(run: TaskRun, result: TaskResult): Promise<TaskResult> {
  const { task, goal, options } = run
  const { workspacePath = '', allowedPaths = [], metadata = {} } = options
  const isWork = metadata.mode === 'craft' || metadata.mode === 'plan'
  // A failed result stays as it is, and a build that was already verified is not run twice.
  if (!result.success || result.buildVerified || !isWork || task.signal.aborted) return result
  if (!workspacePath || !existsSync(join(workspacePath, 'package.json'))) return result
  const isWanted = requiresBuildVerify(goal)
  const check = async () => {
    // A build nobody asked for counts as passed without running a command.
    if (!isWanted || task.signal.aborted) return passed
    task.stream.emitStatus('executing', '🔍 正在检查：构建')
    const state = { goal, workspacePath, allowedPaths, toolExecutions: [] }
    const runCheck = checkRunner({ state, runCommand, signal: task.signal })
    return verifyProjectBuild({ folder: workspacePath, workspace: workspacePath }, runCheck)
  }
  const repair = async (output: string, round: number) => {
    console.warn(`[Agent] 单 agent 构建校验未通过，第 ${round} 轮自动修复…`)
    // The later spreads override the run's own task, goal and checkpoint. The mode becomes craft
    // even if the parent ran in plan mode.
    await runInTask({ taskId: `${task.taskId}-buildfix-${round}` }, (child) =>
      executeTaskWithSettle({
        ...run,
        ...{ task: child, goal: repairGoal(goal, output), checkpoint: undefined },
        options: { ...options, metadata: { ...metadata, mode: 'craft' } },
      }),
    )
  }
  try {
    const { ok, output, retries } = await verifyBuildWithRetry({ check, repair })
    // After an abort the check answers passed without building, so its outcome must not reach the
    // result as buildVerified.
    if (task.signal.aborted) return result
    if (!ok) {
      console.error('[Agent] 单 agent 构建经 2 轮自动修复仍未通过，交付时标注 buildError')
      task.stream.emitOperation(`❌ 构建经自动修复后仍未通过：\n${output.slice(0, 800)}`)
    } else if (retries > 0) console.info(`[Agent] 单 agent 构建校验通过（buildfix 轮次=${retries}）`)
    return { ...result, buildVerified: ok, ...(!ok && { buildError: output.slice(0, 2000) }) }
  } catch (error) {
    console.error(`[Agent] 单 agent 构建校验/修复异常（已忽略，沿用原结果）: ${messageOf(error)}`)
    // An error in the check or a repair does not turn a successful task into a failed one.
    return result
  } finally {
    // The page was told of the end before, and then saw the work go on.
    if (isWanted) task.stream.emitStatus('completed')
  }
}

function repairGoal(goal: string, output: string): string {
  // The original goal stays in front, so the repairing task still knows what the project is meant
  // to become.
  return `${goal}

【自动修复】上一次执行后整体构建失败，完整报错如下。修复遵循「先诊断、后动手、极简执行」：
1. 先诊断：用 shell 重新运行构建或测试复现错误，或搜索报错点名的配置和源码，定位到具体的文件、行和模块名，不要停在模糊的猜测上。
2. 不说空话：不重复已经说过的结论（例如「构建是硬性前提」），也不长篇解释为什么要改，只给出「定位到的具体位置 → 要做的修改」。
3. 极简执行：诊断完就用 replace-in-file 或 file-write 修改文件，并立即重新运行构建验证；出现新的错误就诊断新的错误，不重复旧结论。

报错如下：

\`\`\`
${output.slice(0, 6000)}
\`\`\``
}
