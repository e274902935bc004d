import { isRecord } from '../../../shared/record'
import { CLOSING_TOOLS, TASK_COMPLETE_TOOL, TASK_INCOMPLETE_TOOL } from '../../tools/registry/toolNames'
import { parseTolerantJson, completeFields } from '../../base/text/tolerantJson'

export interface OpenTask {
  task: string
  /** What is missing. */
  why?: string
}

/** Matches the name of a closing tool at the beginning of a reply, written as text in place of a call. */
const writtenName = new RegExp(`^[^\\p{L}]*(?:name[^\\p{L}]+)?(${[...CLOSING_TOOLS].join('|')})\\b`, 'u')

/**
 * Reads a reply in plain text as a closing call. In place of calling the tool, some models write its name, 【评估】YES or
 * NO, "true", or a list of open tasks. Use it only for replies to the question how the turn ends.
 */
export function readWrittenClosing(
  reply: string,
): { name: string; args: Record<string, unknown> } | undefined {
  const complete = { name: TASK_COMPLETE_TOOL, args: {} }
  const incomplete = (tasks: OpenTask[]) => ({ name: TASK_INCOMPLETE_TOOL, args: { tasks } })
  const [written, name] = writtenName.exec(reply) ?? []
  if (name) return { name, args: completeFields(reply.slice(written!.length).replace(/^[^{]*/, '')) }
  const verdict = [...reply.matchAll(/【评估】\s*[:：]?\s*(YES|NO)\b/gi)].at(-1)?.[1]
  if (verdict?.toUpperCase() === 'YES') return complete
  const left = [...reply.matchAll(/【剩余】\s*[:：]?[^\S\n]*(\S.*)/g)].at(-1)?.[1]
  if (verdict) return incomplete(left ? [{ task: left.trim() }] : [])
  const text = reply
    .trim()
    .replace(/^```\w*\s*|\s*```$/g, '')
    .trim()
  if (/^true$/i.test(text)) return complete
  const list = text.startsWith('[') ? parseList(text) : undefined
  if (!list) return undefined
  if (list.length === 0) return complete
  const tasks = list.flatMap((entry) => (isRecord(entry) && 'task' in entry ? openTask(entry) : []))
  return tasks.length > 0 ? incomplete(tasks) : undefined
}

function parseList(text: string): unknown[] | undefined {
  try {
    const value = parseTolerantJson(text)
    return Array.isArray(value) ? value : undefined
  } catch {
    return undefined
  }
}

/** Returns the tasks of a `task_incomplete` call. Models use various names for the list and its fields. */
export function readOpenTasks(args: Record<string, unknown>): OpenTask[] {
  const tasks = args.tasks ?? Object.values(args).find(Array.isArray)
  return Array.isArray(tasks) ? tasks.flatMap(openTask) : []
}

const taskFields = ['task', 'title', 'name', 'description', 'desc', 'item', 'requirement', 'todo']
const whyFields = ['why', 'reason', 'remaining', 'detail', 'note', 'missing', 'gap', 'blocker']

function openTask(entry: unknown): OpenTask[] {
  if (typeof entry === 'string') return entry.trim() ? [{ task: entry.trim() }] : []
  if (!isRecord(entry)) return []
  const textIn = (fields: string[]) =>
    fields
      .map((field) => entry[field])
      .find((value): value is string => typeof value === 'string' && value.trim() !== '')
      ?.trim()
  const [task, why] = [textIn(taskFields), textIn(whyFields)]
  const named = task ?? why
  if (!named) return []
  return [{ task: named, ...(task && why && { why }) }]
}
