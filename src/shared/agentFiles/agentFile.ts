import { type Document, LineCounter, parseDocument } from 'yaml'
import { isRecord, type JsonRecord } from '../record'
import { messageOf, type ResultWith } from '../result'
import { agentFileSchema } from './agentFileSchema'
import { parseVeskFile } from './agentFileText'

/** The keys that an agent file can contain, in the order in which they are written. */
export const AGENT_FILE_KEYS = Object.keys(agentFileSchema.properties)
/** Keys of earlier versions. They are ignored. */
const FORMER_KEYS = ['status', 'skills']

interface Problem {
  message: string
  /** The line in the file, counted from 1. */
  line: number
}

/** Parses an agent file. Fails with the first problem found. */
export function parseVesk(text: string): ResultWith<{ fields: JsonRecord; body: string }> {
  const { frontmatter, body } = parseVeskFile(text)
  const { fields, problems } = readSettings(frontmatter, body, [...AGENT_FILE_KEYS, ...FORMER_KEYS])
  const [first] = problems
  return first ? { success: false, error: first.message } : { success: true, fields, body }
}

/** Returns all problems of an agent file, for the editor. */
export function validateAgentFileText(text: string): Problem[] {
  const { frontmatter, body } = parseVeskFile(text)
  const { problems } = readSettings(frontmatter, body, AGENT_FILE_KEYS)
  const message = '缺少 frontmatter 块（文件应以 --- 开头并以 --- 结束）'
  return frontmatter === null ? [{ message, line: 1 }, ...problems] : problems
}

/** Reads the settings and their problems. Without front matter, the whole text is read as settings. */
function readSettings(frontmatter: string | null, body: string, keys: readonly string[]) {
  const lines = new LineCounter()
  const document = parseDocument(frontmatter ?? body, { lineCounter: lines, prettyErrors: false })
  const failed = (message: string, line = 1) => ({ fields: {}, problems: [{ message, line }] })
  const [fault] = document.errors
  if (fault) {
    const { line } = lines.linePos(fault.pos[0])
    return failed(`YAML 语法错误: ${fault.message}`, frontmatter === null ? line : line + 1)
  }
  const value = valueOf(document)
  if (value instanceof Error) return failed(`YAML 语法错误: ${value.message}`)
  const fields = Array.isArray(value) ? { ...value } : value
  if (!isRecord(fields)) return failed('frontmatter 必须是 YAML 对象')
  const unknown = Object.keys(fields).filter((key) => !keys.includes(key))
  const problems: Problem[] = []
  if (unknown.length > 0) problems.push({ message: `未知字段: ${unknown.join(', ')}`, line: 1 })
  if (typeof fields.name !== 'string' || !fields.name.trim())
    problems.push({ message: '缺少必填字段 name', line: 1 })
  return { fields, problems }
}

/** Converts the document to plain data. Returns an error for undefined aliases, and for too many of them. */
function valueOf(document: Document): unknown {
  try {
    return document.toJS({ maxAliasCount: 100 })
  } catch (error) {
    return new Error(messageOf(error))
  }
}
