import type { Requirement } from '../../../shared/agent/work'
import { isRecord, type JsonRecord } from '../../../shared/record'
import { smartJsonParse } from '../answers/json'

export interface Analysis {
  /** One sentence about what the user needs. */
  understanding: string
  requirements: Requirement[]
}

/** A single requirement for a goal that wasn't split. */
export function singleRequirement(goal: string): Requirement {
  return {
    title: '整体需求',
    description: goal,
    priority: 'high',
    dependencies: [],
    status: 'pending',
  }
}

/** Reads the model's analysis of a goal. If it can't be parsed, returns the whole goal as a single requirement. */
export function readAnalysis(answer: string, goal: string): Analysis {
  const read = smartJsonParse(answer)
  const { understanding, requirements } = read.success && isRecord(read.data) ? read.data : {}
  const given = Array.isArray(requirements) ? requirements.map(readEntry).filter((entry) => !!entry) : []
  const titles = given.map(titleOf)
  const found = given.map((entry, at) => requirementOf(entry, titles, at))
  return {
    understanding: textOf(understanding) || goal,
    requirements: found.length > 0 ? found : [singleRequirement(goal)],
  }
}

/** Reads a requirement or step that a model has added to a plan or changed. */
export const readChanged = {
  requirement(given: unknown): Requirement | undefined {
    const entry = readEntry(given)
    return entry && requirementOf(entry, [textOf(entry.title) || textOf(entry.description)], 0)
  },
  step: stepOf,
}

/** Some models write a requirement as a string in place of an object. */
function readEntry(entry: unknown): JsonRecord | undefined {
  if (typeof entry === 'string') return entry.trim() ? { description: entry.trim() } : undefined
  return isRecord(entry) ? entry : undefined
}

const titleOf = (entry: JsonRecord, at: number): string => textOf(entry.title) || `需求 ${at + 1}`

function requirementOf(entry: JsonRecord, titles: string[], at: number): Requirement {
  const title = titles[at] ?? ''
  const given = Array.isArray(entry.steps) ? entry.steps : []
  const steps = given.flatMap(stepOf)
  const targetFiles = [...new Set([entry, ...given].flatMap(filesNamedIn))]
  return {
    title,
    description: textOf(entry.description) || title,
    priority: oneOf(priorities, entry.priority) ?? 'medium',
    dependencies: dependenciesOf(entry.dependencies, titles.slice(0, at)),
    status: 'pending',
    ...(steps.length > 0 && { steps }),
    ...(targetFiles.length > 0 && { targetFiles }),
  }
}

/**
 * Returns the indexes of the requirements that this one depends on. Models also write them as titles or numeric
 * strings. Only earlier requirements are valid.
 */
function dependenciesOf(given: unknown, earlierTitles: string[]): number[] {
  const positions = (Array.isArray(given) ? given : []).map((dependency: unknown) => {
    const named = earlierTitles.indexOf(textOf(dependency))
    return named < 0 && textOf(dependency) ? Number(dependency) : named
  })
  return [...new Set(positions)].filter((at) => earlierTitles[at] !== undefined)
}

function stepOf(step: unknown): NonNullable<Requirement['steps']> {
  const fields = isRecord(step) ? step : { action: step }
  const action = textOf(fields.action) || textOf(fields.step) || textOf(fields.description)
  if (!action) return []
  const verification = textOf(fields.verification)
  return [{ action, ...(verification && { verification }) }]
}

/** Returns the files in a requirement or step. Patterns and folders are ignored. */
function filesNamedIn(part: unknown): string[] {
  const files = isRecord(part) && Array.isArray(part.targetFiles) ? part.targetFiles : []
  return files.map(textOf).filter((file) => file && !/[*?<>{}\s]|[\\/]$/.test(file))
}

const priorities: Requirement['priority'][] = ['high', 'medium', 'low']

function oneOf<Value>(values: Value[], given: unknown): Value | undefined {
  return values.find((value) => value === given)
}

function textOf(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value).trim() : ''
}
