/*
 * Turns a model's free-form answer into a complete ClassificationResult, whatever the answer looks
 * like. readObject finds a JSON object in the text, and normalize checks it field by field,
 * replacing unknown or missing values by defaults. The category comes first, because document
 * parameters, subtype and pipeline are worked out for doc-gen alone; the subtype and the level
 * then choose the pipeline. Whether there is any history decides if the answer may refer to
 * earlier work. A failure on the way ends in the fallback result.
 */
import type {
  ClassificationResult,
  DocParams,
  EarlierTask,
  ModificationIntent,
  ModificationType,
  TaskCategory,
} from './classification'
import { isRecord, textOf, type JsonRecord } from '../../../shared/record'
import { endOfJson } from '../../../shared/text/endOfJson'
import { smartJsonParse } from '../answers/json'
import { estimateComplexityLevel } from './estimateComplexityLevel'
import { detectDocSubType } from './detectDocSubType'
import { adjustPipelineForSubType, type ComplexityLevel, NO_PIPELINE } from './pipelines'

const categories: TaskCategory[] = ['doc-gen', 'code-task', 'tool-task', 'qa']
const modificationTypes: ModificationType[] = [
  'chapter',
  'chapter-insert',
  'xlsx-append',
  'docx-to-xlsx',
  'format-convert',
  'none',
]
/**
 * The same object goes into each result that is no document, so a caller that changed it would
 * change the others too.
 */
const blankDocParams: DocParams = {
  type: '',
  format: '',
  length: '',
  language: '',
  tone: '',
  audience: '',
  isOutline: false,
}

/** Never throws: an answer that cannot be read makes the goal a question. */
export function parseClassificationResponse(
  text: string,
  goal: string,
  history: EarlierTask[] = [],
): ClassificationResult {
  try {
    // Only the presence of history matters here, not what the earlier tasks were.
    return normalize(readObject(text), goal, history.length > 0)
  } catch (error) {
    console.warn('[AdaptiveClassifier] JSON 解析失败，使用回退分类:', error)
    return buildFallbackClassification()
  }
}

export function buildFallbackClassification(): ClassificationResult {
  return {
    category: 'qa',
    confidence: 0.95,
    docParams: blankDocParams,
    docSubType: 'general',
    complexity: { level: 1, reason: '快速预筛判定', estimatedPipelineSteps: 0, estimatedTimeMs: 0 },
    modification: { type: 'none', description: '', needsPreviousFile: false },
    pipeline: { stages: [], enableQualityGate: false, enableAutoRetry: false },
    relatedToPrevious: false,
  }
}

function readObject(raw: string): JsonRecord {
  // Thinking blocks go first, since a brace inside one would be taken for the start of the answer.
  const text = raw.replace(/<think>[^]*?<\/think>/gi, '').trim()
  const start = text.indexOf('{')
  // A remark behind the object may hold a brace of its own.
  const firstObject = start < 0 ? '' : text.slice(start, Math.max(start, endOfJson(text, start)))
  // The whole text is tried before the part cut out of it. A candidate that parses but is no
  // record, such as a list, is passed over as well.
  for (const candidate of [text, firstObject]) {
    const answer = smartJsonParse(candidate)
    if (answer.success && isRecord(answer.data)) return answer.data
  }
  // Taken from the raw answer, thinking included, and with its white space collapsed so that the
  // log entry stays on one line.
  const beginning = raw.slice(0, 300).replace(/\s+/g, ' ')
  throw new Error(`所有 JSON 提取策略均失败（原始返回前 300 字符: ${beginning}）`)
}

function normalize(answer: JsonRecord, goal: string, hasHistory: boolean): ClassificationResult {
  const category = oneOf(categories, answer.category) ?? 'qa'
  const isDocument = category === 'doc-gen'
  const docParams = isDocument ? docParamsOf(fieldsOf(answer.docParams)) : blankDocParams
  const docSubType = isDocument ? detectDocSubType(docParams.type, docParams.format) : 'general'
  const complexity = fieldsOf(answer.complexity)
  const level = levelOf(complexity.level, goal)
  // The subtype can add or drop the architecture stage, so it has to be known before the plan is
  // chosen.
  const plan = isDocument ? adjustPipelineForSubType(level, docSubType) : NO_PIPELINE
  return {
    category,
    confidence: confidenceOf(answer.confidence),
    docParams,
    docSubType,
    complexity: {
      level,
      reason: textOf(complexity.reason) || '根据任务内容估算',
      estimatedPipelineSteps: plan.stages.length,
      estimatedTimeMs: plan.timeBudget,
    },
    modification: modificationOf(fieldsOf(answer.modification), hasHistory),
    pipeline: {
      stages: plan.stages,
      enableQualityGate: plan.enableQualityGate,
      enableAutoRetry: plan.enableAutoRetry,
    },
    relatedToPrevious: hasHistory && answer.relatedToPrevious === true,
  }
}

function docParamsOf(given: JsonRecord): DocParams {
  return {
    type: textOf(given.type),
    format: textOf(given.format),
    length: textOf(given.length),
    language: textOf(given.language),
    tone: textOf(given.tone),
    audience: textOf(given.audience),
    isOutline: given.isOutline === true,
  }
}

/** Without an earlier task there is nothing that could be changed. */
function modificationOf(given: JsonRecord, hasHistory: boolean): ModificationIntent {
  // Entries that are not strings are dropped; a list without any strings becomes an empty list,
  // not undefined.
  const columns = Array.isArray(given.suggestedColumns)
    ? given.suggestedColumns.filter((column) => typeof column === 'string')
    : undefined
  // Without history the type falls back to none and the two flags that depend on earlier work are
  // false, but descriptive fields are still passed on. Optional texts become undefined when empty.
  return {
    type: (hasHistory && oneOf(modificationTypes, given.type)) || 'none',
    description: textOf(given.description),
    targetSection: textOf(given.targetSection) || undefined,
    needsPreviousFile: hasHistory && given.needsPreviousFile === true,
    hasTableIntent: hasHistory && given.hasTableIntent === true,
    tableType: oneOf(['markdown', 'xlsx'], given.tableType),
    suggestedColumns: columns,
    newChapterTitle: textOf(given.newChapterTitle) || undefined,
    insertAfter: textOf(given.insertAfter) || undefined,
  }
}

function levelOf(given: unknown, goal: string): ComplexityLevel {
  // The || sends 0 to the estimate as well as a missing level. Otherwise the number is rounded and
  // clamped: "4.6" gives 5, 9 gives 5 and -2 gives 1.
  const level = numberOf(given) || estimateComplexityLevel(goal)
  return Math.min(5, Math.max(1, Math.round(level))) as ComplexityLevel
}

/** A model that names none is taken to be half sure. */
function confidenceOf(given: unknown): number {
  // Here ?? keeps a stated 0 as 0; only an unreadable value becomes 0.5.
  return Math.min(1, Math.max(0, numberOf(given) ?? 0.5))
}

function numberOf(value: unknown): number | undefined {
  // A blank string is not converted, because Number would turn it into 0. It stays a string and so
  // yields undefined, as does a word, whose conversion gives NaN.
  const number = typeof value === 'string' && value.trim() ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined
}

function fieldsOf(value: unknown): JsonRecord {
  return isRecord(value) ? value : {}
}

/**
 * Returns the listed value itself, which gives the caller the narrow type without a cast. Case and
 * spaces must match exactly.
 */
function oneOf<Value extends string>(values: Value[], given: unknown): Value | undefined {
  return values.find((value) => value === given)
}
