import { TIMED_OUT, withTimeout } from '../../base/processes/withTimeout'
import type { BaseTool } from './BaseTool'

/** Runs a tool within its time limit. When that has passed, aborts the tool and throws. */
export async function withToolTimeout<Result>(
  { name, timeoutMs }: Pick<BaseTool, 'name' | 'timeoutMs'>,
  signal: AbortSignal,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  // `AbortSignal.any` isn't used, because listeners that a tool leaves on it would never be garbage collected.
  const end = new AbortController()
  const stop = () => end.abort()
  if (signal.aborted) stop()
  signal.addEventListener('abort', stop)
  try {
    const result = await withTimeout(work(end.signal), timeoutMs)
    if (result !== TIMED_OUT) return result
  } finally {
    signal.removeEventListener('abort', stop)
  }
  stop()
  throw new Error(
    `工具 "${name}" 执行超时（${Math.round(timeoutMs / 1000)}s）。调用已中断以避免无限等待。请检查参数是否合理（如路径、命令、URL），改用其他工具或方式完成该操作，不要重复调用此工具。`,
  )
}
