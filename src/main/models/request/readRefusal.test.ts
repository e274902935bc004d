/*
 * Checks how the status and body of a refusal become a kind of failure and the words to show. A
 * single test runs over a table whose rows hold the status, the body, the expected failure and the
 * expected words. Together they exercise the order of the decision: a known code wins, then a
 * phrase in the words, and the status decides last.
 */
import { expect, it } from 'vitest'
import { readRefusal } from './readRefusal'

/**
 * The type given here is not among the known codes, so it settles nothing by itself.
 */
const error = (message: string, more = {}) => ({ error: { message, type: 'invalid_request_error', ...more } })
const inactive = 'Your account has not activated the model doubao-pro.'
const wrongKey = 'API key not valid. Please pass a valid API key.'
/**
 * The phrase decides here: by its status alone, a 404 would be "unreachable".
 */
const noModel = 'No endpoints found for deepseek/deepseek-chat.'

// Two rows with status 429 differ in their code: with "insufficient_quota" it is a matter of
// credit, without it the status makes it "busy".
it.each<[number, string | object, string, string]>([
  [404, error(inactive, { code: 'ModelNotOpen' }), 'inactive', inactive],
  [403, error('Exhausted.', { code: 'AllocationQuota.FreeTierOnly' }), 'quota', 'Exhausted.'],
  [403, error('Overdue.', { code: 'AccountOverdueError' }), 'credit', 'Overdue.'],
  [429, error('See your plan.', { code: 'insufficient_quota' }), 'credit', 'See your plan.'],
  [429, error('See your plan. Please retry in 36s.'), 'busy', 'See your plan. Please retry in 36s.'],
  [429, { error: { code: '1113', message: '您的账户已欠费' } }, 'credit', '您的账户已欠费'],
  [402, 'Insufficient Balance', 'credit', 'Insufficient Balance'],
  [404, { error: { type: 'not_found_error', message: 'model: old' } }, 'model', 'model: old'],
  [400, error('Model Not Exist'), 'model', 'Model Not Exist'],
  [404, { error: { message: noModel, code: 404 } }, 'model', noModel],
  [
    403,
    { error: { code: 'unsupported_country_region_territory' } },
    'region',
    'unsupported_country_region_territory',
  ],
  [403, { error: { type: 'forbidden', message: 'Request not allowed' } }, 'region', 'Request not allowed'],
  [400, [{ error: { code: 400, message: wrongKey, status: 'INVALID_ARGUMENT' } }], 'key', wrongKey],
  [400, error('Content Exists Risk'), 'content', 'Content Exists Risk'],
  [400, { code: 'DataInspectionFailed', message: 'Output data.' }, 'content', 'Output data.'],
  [
    400,
    {
      error: {
        message: 'Provider returned error',
        metadata: { raw: '{"error":{"code":"1301","message":"不行"}}' },
      },
    },
    'content',
    '不行',
  ],
  [
    400,
    "This model's maximum context length is 4096 tokens",
    'length',
    "This model's maximum context length is 4096 tokens",
  ],
  [
    400,
    'Your request exceeded model token limit: 8192',
    'length',
    'Your request exceeded model token limit: 8192',
  ],
  [
    400,
    'prompt_tokens (40000) must be less than max_seq_len',
    'length',
    'prompt_tokens (40000) must be less than max_seq_len',
  ],
  [502, '<html><h1>502 Bad Gateway</h1></html>', 'server', ''],
  [404, { detail: 'Not Found' }, 'unreachable', 'Not Found'],
])('reads status %i with %j as "%s"', (status, body, failure, words) => {
  // A string is passed as it is. As JSON it would gain quotes, and the page of a gateway would no
  // longer begin with "<".
  const text = typeof body === 'string' ? body : JSON.stringify(body)
  expect(readRefusal(status, text)).toEqual({ failure, words })
})
