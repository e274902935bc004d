import { findDangerousStatement, type DangerousStatement } from '../effects/databaseStatements'
import type { ShellCommand } from '../reading/words/ShellCommand'

/**
 * Returns an error if a statement in the command line would delete or overwrite all data of a table. Statements in a
 * file need the user's consent instead.
 */
export function checkDangerousSql(commands: readonly ShellCommand[]): string | undefined {
  for (const call of commands) {
    const isFile = call.redirects.some(({ operator }) => operator === '<')
    const found = isFile ? undefined : findDangerousStatement(call)
    if (found && found.kind !== 'truncate') return texts[found.kind](found.text)
  }
  return undefined
}

const texts: Record<Exclude<DangerousStatement['kind'], 'truncate'>, (statement: string) => string> = {
  drop: (text) => `检测到高危语句「${text}」，可能永久删除数据，已拦截。如需执行请先在安全环境备份。`,
  delete: (text) => `检测到「${text}」缺少 WHERE 条件，将删除整表数据，已拦截。`,
  update: () => '检测到 UPDATE 语句缺少 WHERE 条件，将更新整表数据，已拦截。',
}
