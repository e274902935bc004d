/*
 * Checks how long results are shortened: command output loses its middle, other results their end.
 */
import { expect, it } from 'vitest'
import { answerText } from './answerText'

const long = `first\n${'…'.repeat(100_000)}\nlast`

it('tells of a command with much output how it began, how it ended and how it failed', () => {
  const answer = answerText({ success: false, stdout: long, stderr: 'no space left', exitCode: 1 })
  expect(answer.length).toBeLessThan(30_000)
  expect(JSON.parse(answer)).toMatchObject({
    stdout: expect.stringMatching(/^first\n[^]+\nlast$/),
    stderr: 'no space left',
    exitCode: 1,
  })
})

it('leaves a file whole up to where it is cut: the model reads on from there', () => {
  // `nextOffset` must precede `content`: the JSON text is cut after 30,000 characters, so a field
  // behind the long one would be lost.
  const answer = answerText({ success: true, nextOffset: 7, content: long })
  expect(answer).toContain('"nextOffset": 7')
  expect(answer).toMatch(/…{20000}\n…（内容过长，已截断）$/)
})
