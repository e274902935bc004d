import { isRecord, type JsonRecord, listOf, parseJson, textOf } from '../../../shared/record'
import type { ModelFailure } from './ModelError'

/**
 * What the error codes of the known services mean, in lower case. Codes that say no more than the HTTP status are left
 * out. The service inside the program sends the names of the failures themselves.
 */
const codes: Record<ModelFailure, string[]> = {
  key: ['invalid_api_key', 'invalidapikey', 'incorrect_api_key_error', 'api_key_invalid'],
  region: ['unsupported_country_region_territory'],
  inactive: ['modelnotopen', 'servicenotopen', 'accessdenied.unpurchased', 'commoditynotpurchased'],
  quota: ['allocationquota.freetieronly', 'setlimitexceeded', '1304', '1308', '1310'],
  credit: [
    ...['insufficient_quota', 'billing_not_active', 'billing_hard_limit_reached', 'billing_error'],
    ...['exceeded_current_quota_error', 'accountoverdueerror', 'serviceoverdue', 'arrearage', '1113', '1309'],
    ...['prepaidbilloverdue', 'postpaidbilloverdue', 'insufficient_balance_error', '30001'],
  ],
  model: [
    ...['model_not_found', 'modelnotfound', 'resource_not_found_error', '1211', '1221', '20012'],
    ...['invalidendpointormodel.notfound', 'invalidendpointormodel.modelidaccessdisabled'],
  ],
  length: ['context_length_exceeded', 'exceed_context_size_error', '1261'],
  content: [
    ...['content_filter', 'content_policy_violation', 'responsibleaipolicyviolation', '1301'],
    ...['data_inspection_failed', 'datainspectionfailed', 'sensitivecontentdetected'],
    'inputtextsensitivecontentdetected',
  ],
  busy: ['overloaded_error', 'engine_overloaded_error', 'rate_limit_reached_error'],
  unreachable: [],
  proxy: [],
  timeout: [],
  broken: [],
  server: [],
  refused: [],
}
const meanings = new Map(
  (Object.entries(codes) as [ModelFailure, string[]][]).flatMap(([failure, known]) =>
    [failure, ...known].map((code) => [code, failure] as const),
  ),
)

/** Phrases of services whose codes say nothing, in the order in which they are looked for. */
const phrases: [ModelFailure, RegExp][] = [
  ['content', /content exists risk|flagged by|敏感内容/i],
  ['credit', /insufficient[ _](?:balance|quota|credit)|credit balance|余额不足|额度|欠费/i],
  [
    'region',
    /(?:country|region|territory|location)\b.{0,30}\bnot (?:supported|available)|^request not allowed$/i,
  ],
  ['key', /(?:invalid|incorrect)[ _]api[ _]key|api key (?:is )?(?:not valid|invalid)/i],
  [
    'length',
    /context[ _](?:length|window|size|limit)|maximum context|prompt (?:is too long|exceeds)|too many tokens|token limit|input (?:length|token count)|maximum prompt|max message tokens|max_seq_len|上下文长度|超长/i,
  ],
  [
    'model',
    /models?\b.{0,80}(?:not[ _](?:exist|found)|does not exist|deprecated|retired)|(?:unknown|invalid) model|supported api model names|no endpoints found for|^model: |模型不存在/is,
  ],
]

/** Reads the body of a refusal: what the service says, and the kind of failure. */
export function readRefusal(status: number, body: string): { failure: ModelFailure; words: string } {
  const error = errorIn(parseJson(body))
  const given = error ? [error.code, error.type, error.status, ...reasonsIn(error)].map(textOf) : []
  const words = error ? wordsOf(error) : /^\s*</.test(body) ? '' : body.trim() // a gateway returns a page
  const known = given.map((code) => meanings.get(code.toLowerCase())).find(Boolean)
  const failure = known ?? phrases.find(([, phrase]) => phrase.test(words))?.[0] ?? failureOf(status, words)
  return { failure, words: words || given.find((code) => /[a-z]/i.test(code)) || '' }
}

/** Returns the part of an answer that describes the error. A relay encloses the answer of the real service. */
function errorIn(answer: unknown): JsonRecord | undefined {
  if (Array.isArray(answer)) return errorIn(answer[0])
  if (!isRecord(answer)) return undefined
  const error = isRecord(answer.error) ? answer.error : answer
  const enclosed = isRecord(error.metadata) ? errorIn(parseJson(textOf(error.metadata.raw))) : undefined
  return enclosed ?? error
}

const wordsOf = ({ message, error, detail, msg }: JsonRecord): string =>
  [message, error, detail, msg].find((text): text is string => typeof text === 'string')?.trim() ?? ''

/** Returns the reasons that Google's services add to their general codes. */
const reasonsIn = ({ details }: JsonRecord): unknown[] =>
  listOf(details).map((detail) => isRecord(detail) && detail.reason)

function failureOf(status: number, words: string): ModelFailure {
  if (status === 402) return 'credit'
  if (status === 401 || status === 403) return 'key'
  if (status === 404 || status === 405) return 'unreachable'
  if (status === 408 || status === 504) return 'timeout'
  if (status === 429 || status === 503 || status === 529 || /overloaded|rate.?limit/i.test(words))
    return 'busy'
  return status >= 500 ? 'server' : 'refused'
}
