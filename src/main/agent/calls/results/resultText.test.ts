/*
 * Fixes what the model still sees of a tool result that is too long: command output keeps its
 * start and end, files and lists only their start. The single tests run `resultText` on a result
 * with a bare-bones call, and the closing table runs the plain truncation at a limit of 5000.
 */
import { expect, it } from 'vitest'
import { NO_EFFECTS } from '../../../tools/registry/BaseTool'
import { resultText, truncateToolResultForLLM } from './resultText'

const long = `first\n${'…'.repeat(100_000)}\nlast`
/**
 * Differs from `search` below only in `canWriteAnything`, so that effect alone separates the two
 * in these tests.
 */
const command = { tool: { showsFiles: false }, effects: { ...NO_EFFECTS, canWriteAnything: true } }
const reading = { tool: { showsFiles: true }, effects: NO_EFFECTS }
const search = { tool: { showsFiles: false }, effects: NO_EFFECTS }

it('keeps the beginning, the end and the error of a long command output', () => {
  const answer = resultText({ success: false, stdout: long, stderr: 'no space left', exitCode: 1 }, command)
  expect(answer.length).toBeLessThan(30_000)
  expect(JSON.parse(answer)).toMatchObject({
    stdout: expect.stringMatching(/^first\n[^]+\nlast$/),
    stderr: 'no space left',
    exitCode: 1,
  })
})

it('cuts a long file at the end, and names the line to continue reading from', () => {
  const answer = resultText({ success: true, path: '/w/a.ts', nextOffset: 7, content: long }, reading)
  expect(answer).toMatch(/…{20000}\.\.\. \[截断\]/)
  // The offset 7 comes straight from `nextOffset` in the result, not from counting the lines
  // shown.
  expect(answer).toContain('file-read {"path":"/w/a.ts","offset":7,"limit":150}')
})

it('leaves out the content that the model has just written to a document', () => {
  const result = { success: true, path: '/w/a.docx', _backupId: '1', content: '# 周报', htmlContent: '<h1>' }
  const answer = resultText(result, { tool: { makesDocuments: true }, effects: NO_EFFECTS })
  // The backup id must disappear along with both forms of the content.
  expect(JSON.parse(answer)).toEqual({ success: true, path: '/w/a.docx' })
})

it('keeps the beginning of a long list', () => {
  // The entries add up to over 13,000 characters, far above the length allowed below.
  const matches = Array.from({ length: 500 }, (_, at) => `src/a.ts:${at}: const a = ${at}`)
  const answer = resultText({ total: 500, matches }, search)
  expect(answer).toMatch(/^\{\n {2}"total": 500,[^]+\.\.\. \[已截断，原始 \d+ 字符\]$/)
  expect(answer.length).toBeLessThan(5100)
})

// In the second case cutting the note to 500 characters is enough, so the error keeps its 1500.
it.each([
  ['a short text is unchanged', 'x'.repeat(4000), /^x{4000}$/],
  [
    'long fields are cut first, problems last',
    JSON.stringify({ note: 'x'.repeat(9000), error: 'e'.repeat(1500) }),
    /"x{500}\.\.\. \[截断\]",\n {2}"error": "e{1500}"/,
  ],
  ['an emoji is not cut in half', `${'x'.repeat(4999)}😀😀`, /^x{4999}\.\.\. /],
])('%s', (_case, text, expected) => {
  expect(truncateToolResultForLLM(text, 5000)).toMatch(expected)
})
