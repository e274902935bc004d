/*
 * Finds a JSON list in a model's text, checks that it holds requirements, and converts its
 * elements for display. The search only looks for a non-empty array; isRequirementList then
 * accepts or rejects it as a whole. Fields without a display of their own become tags, so that
 * additional information from the model isn't lost.
 */
import { isRecord, type JsonRecord } from '../../../../../../shared/record'
import { endOfJson } from '../../../../../../shared/text/endOfJson'
import { parseJsonLenient } from '../../../../../../shared/text/parseJsonLenient'
import { splitFences } from '../../../../../../shared/text/splitFences'
import type { Priority, RequirementItem } from './readRequirements'

/** Extracts requirements that a model has written as JSON, and the text around them. */
export function requirementsInJson(text: string): { items: RequirementItem[]; rest: string } | undefined {
  // Each requirement needs a title, so texts without this key are spared the search and the
  // parsing.
  if (!text.includes('"title"')) return undefined
  const found = extractRequirementList(text)
  if (!found || !isRequirementList(found.list)) return undefined
  return { items: found.list.map(toItem), rest: text.replace(found.source, '').trim() }
}

const listNames = ['requirements', 'items', 'list', '需求', '清单', 'reqList', 'requirementsList']

/** Returns the first JSON array in a text, or in the text's first JSON object. */
export function extractRequirementList(text: string): { list: unknown[]; source: string } | undefined {
  // Only a fence marked json, or one without a language, counts. If there is none, the whole text
  // is searched.
  const block = splitFences(text).find((part) => part.kind === 'code' && /^(?:json)?$/i.test(part.language))
  const body = block?.kind === 'code' ? block.code : text
  // The object is tried only if the first array is of no use. In {"tags":[],"requirements":[…]}
  // the first array is empty, so the second pass reads the list by its name.
  for (const bracket of ['[', '{']) {
    const start = body.indexOf(bracket)
    const end = start < 0 ? -1 : endOfJson(body, start)
    if (end < 0) continue
    const json = body.slice(start, end)
    const list = listIn(parseJsonLenient(json))
    if (list) return { list, source: block?.text ?? json }
  }
  return undefined
}

/**
 * The order of listNames decides between several lists, not their order in the object. Empty lists
 * are skipped.
 */
function listIn(value: unknown): unknown[] | undefined {
  const lists = isRecord(value) ? listNames.map((name) => value[name]) : [value]
  return lists.find((list): list is unknown[] => Array.isArray(list) && list.length > 0)
}

/**
 * Matches whole titles only: 需求 1 is a placeholder, 需求 1：登录 is not.
 */
const placeholder = /^(?:条目|需求\s*\d*|todo|tbd|xxx|test\s*\d*|\d+)$/i

/** Returns whether a list contains real requirements, and not tool calls or placeholders. */
export const isRequirementList = (list: unknown[]): list is JsonRecord[] =>
  list.every((each) => {
    // One element without a description is enough to reject the whole list.
    if (!isRecord(each) || !textOf(each.description)) return false
    const title = textOf(each.title)
    // A text in name also marks a tool call, so an element that has one doesn't pass as a
    // requirement.
    const isCall =
      [each.tool, each.name, each.tool_name].some((value) => typeof value === 'string') ||
      isRecord(each.function) ||
      (Array.isArray(each.tool_calls) && each.tool_calls.length > 0)
    return title !== '' && !placeholder.test(title) && !isCall
  })

/**
 * Values that aren't text count as missing, just like blank ones.
 */
const textOf = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')

/**
 * The keys are in lower case because toItem converts the word before the lookup. An unknown word
 * becomes medium, but a missing priority stays missing.
 */
const priorities: Record<string, Priority> = {
  ...{ high: 'high', 高: 'high', medium: 'medium', mid: 'medium', 中: 'medium', low: 'low', 低: 'low' },
}
const clarities: Record<string, string> = {
  ...{ vague: '需澄清', 模糊: '需澄清', unclear: '需澄清', clear: '明确', 明确: '明确' },
}

const MAX_TAG_LENGTH = 200

function toItem(value: JsonRecord): RequirementItem {
  const {
    title,
    description,
    id,
    priority,
    clarity,
    status,
    type,
    arguments: args,
    roles,
    dependsOn,
    tasks,
  } = value
  // The acceptance fields are taken out here so that they don't turn into tags too. A field that
  // gets its own display must be removed here or listed in hiddenFields, or it is shown twice.
  const { acceptance, acceptanceCriteria, 验收: accepted, ...more } = value
  const texts = (list: unknown) =>
    Array.isArray(list) ? list.filter((each) => typeof each === 'string') : []
  // Absent fields leave empty or undefined entries, which the filter at the end removes.
  const tags = [
    textOf(clarity) && (clarities[textOf(clarity)] ?? textOf(clarity)),
    textOf(status),
    textOf(type) && `工具：${textOf(type)}`,
    args !== undefined && `参数：${written(args)}`,
    ...texts(roles),
    ...texts(dependsOn).map((other) => `依赖 ${other}`),
    ...(Array.isArray(tasks) ? tasks.map(taskText) : []),
    ...Object.entries(more).flatMap(([name, each]) =>
      hiddenFields.has(name) ? [] : `${name}: ${written(each)}`,
    ),
  ].filter((tag): tag is string => typeof tag === 'string' && tag !== '')
  // A tag of more than 200 characters is cut, with its full text as the title. Acceptance is the
  // first of the three fields that isn't blank.
  return {
    text: textOf(title),
    description: textOf(description),
    ...(textOf(id) && { id: textOf(id) }),
    ...(textOf(priority) && { priority: priorities[textOf(priority).toLowerCase()] ?? 'medium' }),
    tags: tags.map((tag) =>
      tag.length > MAX_TAG_LENGTH ? { text: `${tag.slice(0, MAX_TAG_LENGTH)}…`, title: tag } : { text: tag },
    ),
    acceptance: [acceptance, acceptanceCriteria, accepted].map(textOf).find(Boolean),
  }
}

/** Fields that are shown in another way, or that duplicate another field. */
const hiddenFields = new Set([
  ...[
    'id',
    'title',
    'name',
    'requirement',
    '需求',
    'description',
    'desc',
    'detail',
    'content',
    'tool',
    'type',
  ],
  ...['arguments', 'roles', 'dependsOn', 'priority', 'status', 'clarity', 'tasks'],
])

const written = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value))

/**
 * A task with file a.ts and type edit gives "a.ts · edit". At index 1, a task without file and
 * description is called 任务 2.
 */
function taskText(task: unknown, at: number): string {
  if (!isRecord(task)) return ''
  const name = textOf(task.file) || textOf(task.description) || `任务 ${at + 1}`
  return textOf(task.type) ? `${name} · ${textOf(task.type)}` : name
}
