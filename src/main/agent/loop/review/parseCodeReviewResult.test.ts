import { expect, it } from 'vitest'
import { parseCodeReviewResult } from './parseCodeReviewResult'

const issue = { file: 'a.ts', line: 12, dimension: 'logic', problem: '少了 }', suggestion: '补上' }

it.each([
  [
    'plain',
    JSON.stringify({ status: 'FIX', summary: '差一点', issues: [issue], score: 70 }),
    'FIX',
    [issue],
    70,
  ],
  [
    'with braces in the words around it',
    `函数 {a} 有问题：\n\`\`\`json\n${JSON.stringify({ status: 'FAIL', issues: [issue], score: 0 })}\n\`\`\`\n请补上 }。`,
    'FAIL',
    [issue],
    60,
  ],
  [
    'with slips',
    '{"status": "FIX", "issues": [null, {"file": "a.ts", "line": "12", "dimension": "style", "problem": "少了 }", "suggestion": "补上"}, "x"],}',
    'FIX',
    [issue],
    60,
  ],
  ['in other letters', '{"status": "pass"}', 'FIX', [], 60],
  ['passed with a remark', JSON.stringify({ status: 'PASS', issues: [issue] }), 'PASS', [issue], 90],
  ['no JSON', '看起来没有问题。', 'PASS', [], 90],
  ['one that broke off', '{"status": "FAIL", "issues": [{"file": "a', 'PASS', [], 90],
])('reads a verdict %s', (_, answer, status, issues, score) => {
  expect(parseCodeReviewResult(answer)).toMatchObject({ status, issues, score })
})
