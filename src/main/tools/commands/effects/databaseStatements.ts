import { programOf } from '../programs/programs'
import type { ShellCommand } from '../reading/words/ShellCommand'

export interface DangerousStatement {
  kind: 'drop' | 'truncate' | 'delete' | 'update'
  text: string
}

/** Databases that are stored in a file, which can have a backup. */
export const fileDatabases = new Set(['sqlite3', 'duckdb'])
const name = '[\\w.`"[\\]]+'
const drops = /\b(?:DROP\s+(?:TABLE|DATABASE|SCHEMA|INDEX|VIEW|TRIGGER)|TRUNCATE\s+(?:TABLE|DATABASE))\b/i
const deletesRows = new RegExp(`\\bDELETE\\s+FROM\\s+${name}`, 'i')
const updatesRows = new RegExp(`\\bUPDATE\\s+${name}\\s+SET\\b`, 'i')
const empties = new RegExp(`^\\s*TRUNCATE\\s+${name}`, 'i')

/** Returns the statement with which a database client would delete data. */
export function findDangerousStatement(call: ShellCommand): DangerousStatement | undefined {
  if (!fileDatabases.has(call.name) && !programOf(call.name)?.runs?.statements) return undefined
  // A statement can directly follow its option: -e'DROP TABLE t'.
  const texts = [...call.args.map(({ text }) => text.replace(/^-\w/, '')), call.input ?? '']
  for (const statement of texts.flatMap((text) => text.split(';'))) {
    const found = judgeStatement(statement)
    if (found) return found
  }
  return undefined
}

/** Whether the statements of a call only read from the database. */
export function onlyReads({ args, input }: ShellCommand): boolean {
  const [, ...statements] = args.map(({ text }) => text).filter((text) => !text.startsWith('-'))
  const texts = [...statements, ...(input ? [input] : [])].flatMap((text) => text.split(';'))
  return texts.every((text) =>
    /^\s*(?:$|\.(?!restore|import|read|save|clone)|select|pragma|explain|with)\b/i.test(text),
  )
}

function judgeStatement(statement: string): DangerousStatement | undefined {
  const find = (kind: DangerousStatement['kind'], shape: RegExp) => {
    const text = shape.exec(statement)?.[0]
    return text === undefined ? undefined : { kind, text }
  }
  const dropped = find('drop', drops) ?? find('truncate', empties)
  if (dropped || /\bWHERE\b/i.test(statement)) return dropped
  return find('delete', deletesRows) ?? find('update', updatesRows)
}
