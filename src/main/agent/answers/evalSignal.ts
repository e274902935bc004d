import { isRecord } from '../../../shared/record'
import { TASK_COMPLETE_TOOL, TASK_INCOMPLETE_TOOL } from '../../tools/registry/toolNames'
import { smartJsonParse } from './json'
import { parseTolerantJson } from '../../base/text/tolerantJson'

/** How a model is shown to list what is left. */
export const BRIEF_EVAL_EXAMPLE = '[{"step": 2, "task": "接入 GLM 接口", "why": "配置文件还没改"}]'

export interface IncompleteTask {
  task: string
  why?: string
  step?: number
}

/** What an answer says of the task's end: by a closing tool, by a 【评估】 mark, or in brief at its end. */
export type EvalSignal =
  | { kind: 'done' | 'incomplete'; tasks: IncompleteTask[]; source: 'tool' | 'protocol' | 'brief' }
  | { kind: 'none'; tasks: []; source?: undefined }

export function parseEvalSignal(
  text: string,
  toolCalls: { name: string; arguments: unknown }[] = [],
): EvalSignal {
  return (
    signalOfTools(toolCalls) ??
    signalOfMarks(text) ??
    briefSignal(text)?.signal ?? { kind: 'none', tasks: [] }
  )
}

/** Whether an answer ends in a list of tasks that are left. One of plain words may as well be of fruit. */
export function endsInOpenTasks(answer: string): boolean {
  return /\}[\s,]*\]\s*(?:```)?\s*$/.test(answer) && parseEvalSignal(answer).kind === 'incomplete'
}

/** The answer without its brief signal, which is not for the user. */
export function stripBriefSignal(text: string): string {
  const brief = briefSignal(text)
  return (brief ? text.slice(0, brief.start) : text).replace(/\n{3,}/g, '\n\n').trim()
}

export function formatIncompleteTasks(tasks: IncompleteTask[]): string {
  return tasks
    .map(({ step, task, why }, index) => `  ${step ?? index + 1}. ${task}${why ? `（还差：${why}）` : ''}`)
    .join('\n')
}

/** The tasks of a `task_incomplete` call, under whatever names the model gives their list and its fields. */
export function parseTaskIncompleteArgs(args: unknown): IncompleteTask[] {
  const answer = typeof args === 'string' ? smartJsonParse(args) : { success: true, data: args }
  const data = 'data' in answer ? answer.data : undefined
  const tasks = isRecord(data) ? (data.tasks ?? Object.values(data).find(Array.isArray)) : data
  return Array.isArray(tasks) ? tasks.flatMap(incompleteTask) : []
}

const taskFields = ['task', 'title', 'name', 'description', 'desc', 'item', 'requirement', 'todo']
const whyFields = ['why', 'reason', 'remaining', 'detail', 'note', 'missing', 'gap', 'blocker']
const stepFields = ['step', 'stepNumber', 'step_no', 'index', 'no', 'id', 'n']

function incompleteTask(entry: unknown): IncompleteTask[] {
  if (typeof entry === 'string') return entry.trim() ? [{ task: entry.trim() }] : []
  if (!isRecord(entry)) return []
  const text = (fields: string[]) =>
    fields.map((field) => entry[field]).find((value) => typeof value === 'string' && value.trim() !== '')
  const step = stepFields.map((field) => stepNumber(entry[field])).find((value) => value !== undefined)
  const task = text(taskFields) ?? (step === undefined ? undefined : `第 ${step} 步`)
  if (task === undefined) return []
  const why = text(whyFields)
  return [
    {
      task: String(task).trim(),
      ...(why ? { why: String(why).trim() } : {}),
      ...(step === undefined ? {} : { step }),
    },
  ]
}

function stepNumber(value: unknown): number | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined
  const digits = typeof value === 'string' ? /\d+/.exec(value)?.[0] : undefined
  return digits === undefined ? undefined : Number(digits)
}

function signalOfTools(calls: { name: string; arguments: unknown }[]): EvalSignal | undefined {
  if (calls.some((call) => call.name === TASK_COMPLETE_TOOL))
    return { kind: 'done', tasks: [], source: 'tool' }
  const incomplete = calls.find((call) => call.name === TASK_INCOMPLETE_TOOL)
  if (!incomplete) return undefined
  return { kind: 'incomplete', tasks: parseTaskIncompleteArgs(incomplete.arguments), source: 'tool' }
}

function signalOfMarks(text: string): EvalSignal | undefined {
  const mark = [...text.matchAll(/【评估】\s*[:：]?\s*(YES|NO)\b/gi)].at(-1)
  if (!mark) return undefined
  if (mark[1]?.toUpperCase() === 'YES') return { kind: 'done', tasks: [], source: 'protocol' }
  const remaining = [...text.matchAll(/【剩余】[^\S\n]*[:：]?[^\S\n]*(\S.*)/g)].at(-1)?.[1]
  return { kind: 'incomplete', tasks: remaining ? [{ task: remaining.trim() }] : [], source: 'protocol' }
}

/** The signal at the very end of an answer, and where it begins. */
function briefSignal(text: string): { signal: EvalSignal; start: number } | undefined {
  const lastTrue = /(?:^|\n)\s*true\s*$/i.exec(text.slice(-200))
  if (lastTrue)
    return {
      signal: { kind: 'done', tasks: [], source: 'brief' },
      start: text.length - lastTrue[0].length,
    }
  const list = lastList(text)
  if (!list) return undefined
  const tasks = list.items.flatMap(incompleteTask)
  // A citation such as [1] is a list too, but not one of tasks.
  if (tasks.length === 0 && list.items.length > 0) return undefined
  return {
    signal: { kind: tasks.length > 0 ? 'incomplete' : 'done', tasks, source: 'brief' },
    start: list.start,
  }
}

/** So many brackets are tried, from the end, as the beginning of the list. */
const MAX_TRIES = 50

/** The JSON list that ends a text, with the fence opened before it. Lists without objects need a line of their own. */
function lastList(text: string): { items: unknown[]; start: number } | undefined {
  const end = text.replace(/\s*(?:```)?\s*$/, '').length
  if (text[end - 1] !== ']') return undefined
  let start = end
  for (let tries = 0; tries < MAX_TRIES && start > 0; tries += 1) {
    start = text.lastIndexOf('[', start - 1)
    if (start < 0) return undefined
    const items = listAt(text.slice(start, end))
    if (!items) continue
    const before = text.slice(0, start)
    if (!items.some(isRecord) && !/(?:^|\n)\s*$/.test(before)) return undefined
    return { items, start: before.replace(/```\w*\s*$/, '').length }
  }
  return undefined
}

function listAt(text: string): unknown[] | undefined {
  try {
    const value = parseTolerantJson(text)
    return Array.isArray(value) ? value : undefined
  } catch {
    return undefined
  }
}
