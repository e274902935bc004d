import { TIMED_OUT, withTimeout } from '../../base/processes/withTimeout'

const usualLimit = 90_000
/** These end their work themselves, and later than the others. */
const ownLimits: Record<string, number> = { deploy: 200_000, 'code-exec': 600_000 }

function limitOf(toolName: string): number {
  if (toolName === 'shell-exec') return Number(process.env.QUORVEL_SHELL_TIMEOUT_MS) || 600_000
  return ownLimits[toolName] ?? usualLimit
}

/** Lets a tool work, but not for ever: what nobody waits for any more is ended. */
export async function withToolTimeout<Result>(
  toolName: string,
  signal: AbortSignal,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const limit = limitOf(toolName)
  // Not AbortSignal.any: what a tool leaves listening there would stay in memory for good.
  const end = new AbortController()
  const stop = () => end.abort()
  if (signal.aborted) stop()
  signal.addEventListener('abort', stop)
  try {
    const result = await withTimeout(work(end.signal), limit)
    if (result !== TIMED_OUT) return result
  } finally {
    signal.removeEventListener('abort', stop)
  }
  stop()
  throw new Error(
    `工具 "${toolName}" 执行超时（${Math.round(limit / 1000)}s）。调用已中断以避免无限等待。请检查参数是否合理（如路径、命令、URL），改用其他工具或方式完成该操作，不要重复调用此工具。`,
  )
}
