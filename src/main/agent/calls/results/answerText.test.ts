/*
 * Pins down which part of an oversized tool result survives for the model: both ends of command
 * output, but only the beginning of files and lists. Most tests pass a result and a minimal call
 * to `answerText`; the table at the end tests the plain truncation with a limit of 5000.
 */
import { expect, it } from 'vitest'
import { NO_EFFECTS } from '../../../tools/registry/BaseTool'
import { answerText, truncateToolResultForLLM } from './answerText'

/**
 * The marker words at both ends show which end was kept; the 100,000 characters between them force
 * a cut.
 */
const long = `first\n${'…'.repeat(100_000)}\nlast`
const command = { tool: { showsFiles: false }, effects: { ...NO_EFFECTS, canWriteAnything: true } }
const reading = { tool: { showsFiles: true }, effects: NO_EFFECTS }
const search = { tool: { showsFiles: false }, effects: NO_EFFECTS }

it('tells of a command with much output how it began, how it ended and how it failed', () => {
  const answer = answerText({ success: false, stdout: long, stderr: 'no space left', exitCode: 1 }, command)
  expect(answer.length).toBeLessThan(30_000)
  // Parsing succeeds only if the cut was made inside the field and left the JSON around it valid.
  expect(JSON.parse(answer)).toMatchObject({
    stdout: expect.stringMatching(/^first\n[^]+\nlast$/),
    stderr: 'no space left',
    exitCode: 1,
  })
})

it('leaves a file whole up to where it is cut, and names the line from which to read on', () => {
  const answer = answerText({ success: true, path: '/w/a.ts', nextOffset: 7, content: long }, reading)
  // The pattern isn't anchored, so it demands at least 20,000 characters directly before the mark.
  expect(answer).toMatch(/…{20000}\.\.\. \[截断\]/)
  expect(answer).toContain('file-read {"path":"/w/a.ts","offset":7,"limit":150}')
})

it('doesn’t repeat to the model what it has just written into a document', () => {
  const result = { success: true, path: '/w/a.docx', _backupId: '1', content: '# 周报', htmlContent: '<h1>' }
  const answer = answerText(result, { tool: { makesDocuments: true }, effects: NO_EFFECTS })
  expect(JSON.parse(answer)).toEqual({ success: true, path: '/w/a.docx' })
})

it('gives of a long list what comes first', () => {
  const matches = Array.from({ length: 500 }, (_, at) => `src/a.ts:${at}: const a = ${at}`)
  const answer = answerText({ total: 500, matches }, search)
  expect(answer).toMatch(/^\{\n {2}"total": 500,[^]+\.\.\. \[已截断，原始 \d+ 字符\]$/)
  expect(answer.length).toBeLessThan(5100)
})

// In the last case the text has 4999 + 2 × 2 = 5003 UTF-16 units. A cut at 5000 would split the
// first emoji, so the text must end at 4999.
it.each([
  ['a short text stays', 'x'.repeat(4000), /^x{4000}$/],
  [
    'long fields are cut first, problems last',
    JSON.stringify({ note: 'x'.repeat(9000), error: 'e'.repeat(1500) }),
    /"x{500}\.\.\. \[截断\]",\n {2}"error": "e{1500}"/,
  ],
  ['no emoji is halved', `${'x'.repeat(4999)}😀😀`, /^x{4999}\.\.\. /],
])('%s', (_case, text, expected) => {
  expect(truncateToolResultForLLM(text, 5000)).toMatch(expected)
})
