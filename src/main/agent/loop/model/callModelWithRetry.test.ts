import { expect, it } from 'vitest'
import { abortError, ModelError } from '../../../models/request/ModelError'
import { scriptedProvider } from '../../testAgent'
import { callModelWithRetry } from './callModelWithRetry'

const silence = new ModelError('timeout', 'STREAM_TIMEOUT: 太久没有新的内容')

it.each([
  ['silence', [silence, '好'], 2, '好'],
  ['silence twice', [silence, silence, '好'], 2, silence],
  ['a timeout that the service reports', [new ModelError('timeout', '504', { status: 504 }), '好'], 1, '504'],
  ['a refusal', [new ModelError('busy', '429', { status: 429 }), '好'], 1, '429'],
  ['a stop', [abortError(), '好'], 1, 'aborted'],
])('after %s the request is retried only if that makes sense', async (_, answers, asked, outcome) => {
  const provider = scriptedProvider(...(answers as (string | Error)[]))
  const waits: number[] = []
  const answer = callModelWithRetry(provider, [], {
    onRetryWait: ({ secondsLeft }) => waits.push(secondsLeft),
  }).then(
    ({ content }) => content,
    (error: Error) => error.message,
  )
  expect(await answer).toBe(outcome instanceof Error ? outcome.message : outcome)
  expect(provider.asked).toHaveLength(asked)
  expect(waits).toEqual(asked > 1 ? [1, 0] : [])
})

it('there is no retry after the user has seen a part of the answer', async () => {
  const interrupted = Object.assign(new ModelError('timeout', 'STREAM_TIMEOUT'), { isMidAnswer: true })
  const provider = scriptedProvider(interrupted, '好')
  await expect(callModelWithRetry(provider, [], {})).rejects.toBe(interrupted)
  expect(provider.asked).toHaveLength(1)
})

it('a stop ends the wait before a retry', async () => {
  const stop = new AbortController()
  const provider = scriptedProvider(silence, '好')
  const answer = callModelWithRetry(provider, [], { signal: stop.signal }).catch((error: Error) => error.name)
  setTimeout(() => stop.abort(), 20)
  expect(await answer).toBe('AbortError')
  expect(provider.asked).toHaveLength(1)
})
