import type { RunResult } from '../../system/childProcess'

/** Why a command was ended from outside; nothing when it ended by itself. */
export function stopText(ended: RunResult['ended'], command: string, timeout?: number): string | undefined {
  const start = command.slice(0, 100)
  switch (ended) {
    case 'exit':
      return undefined
    case 'timeout':
      return `命令执行超时（${timeout}ms）: ${start}`
    case 'abort':
      return `命令已被中止: ${start}`
    case 'output':
      return `命令输出过多，已终止: ${start}`
  }
}
