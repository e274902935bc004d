import { commandLine, type ShellCommand } from '../reading/ShellCommand'

const SQL_CLIENTS =
  /(?:^|[/\s])(?:mysql|psql|sqlite3|sqlcmd|mssql|mongosh|redis-cli|mariadb|pg_restore|cqlsh)(?=\s|$)/
const drops = /\b(?:DROP\s+(?:TABLE|DATABASE|SCHEMA|INDEX|VIEW|TRIGGER)|TRUNCATE\s+(?:TABLE|DATABASE))\b/i
const name = '[\\w.`"[\\]]+'
const deletesRows = new RegExp(`\\bDELETE\\s+FROM\\s+${name}`, 'i')
const updatesRows = new RegExp(`\\bUPDATE\\s+${name}\\s+SET\\b`, 'i')

/** Refuses database statements that would drop or wipe data. */
export function checkDangerousSql(commands: readonly ShellCommand[]): string | undefined {
  for (const call of commands) {
    if (!SQL_CLIENTS.test(commandLine(call))) continue
    // A statement may follow its option at once: -e'DROP TABLE t'.
    const texts = [...call.args.map(({ text }) => text.replace(/^-\w/, '')), call.input ?? '']
    const reason = texts.flatMap((text) => text.split(';').map(judgeStatement)).find(Boolean)
    if (reason) return reason
  }
  return undefined
}

function judgeStatement(statement: string): string | undefined {
  const dropped = drops.exec(statement)?.[0]
  if (dropped) return `检测到高危语句「${dropped}」，可能永久删除数据，已拦截。如需执行请先在安全环境备份。`
  if (/\bWHERE\b/i.test(statement)) return undefined
  const emptied = deletesRows.exec(statement)?.[0]
  if (emptied) return `检测到「${emptied}」缺少 WHERE 条件，将删除整表数据，已拦截。`
  return updatesRows.test(statement)
    ? '检测到 UPDATE 语句缺少 WHERE 条件，将更新整表数据，已拦截。'
    : undefined
}
