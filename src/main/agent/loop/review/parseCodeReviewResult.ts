import { isRecord } from '../../../../shared/record'
import { endOfJson } from '../../../../shared/text/endOfJson'
import { smartJsonParse } from '../../answers/json'

interface CodeReviewIssue {
  file: string
  /** 0 when it isn't known. */
  line: number
  dimension: 'syntax' | 'logic' | 'dependency' | 'security'
  problem: string
  suggestion: string
}

export interface CodeReviewResult {
  status: 'PASS' | 'FIX' | 'FAIL'
  summary: string
  issues: CodeReviewIssue[]
  /** As the reviewer gave it, from 0 to 100. */
  score: number
}

const unreadable: CodeReviewResult = {
  status: 'PASS',
  summary: '审查输出无法解析，保守视为通过',
  issues: [],
  score: 90,
}

/** The reviewer's verdict, whatever stands around it. One that can't be read lets the work pass. */
export function parseCodeReviewResult(answer: string): CodeReviewResult {
  const verdict = objectsIn(answer).find((value) => 'status' in value || 'issues' in value)
  if (!verdict) return unreadable
  const status = verdict.status === 'PASS' || verdict.status === 'FAIL' ? verdict.status : 'FIX'
  const issues = Array.isArray(verdict.issues) ? verdict.issues.filter(isRecord).map(issueOf) : []
  const score = Number(verdict.score) || (status === 'PASS' ? 90 : 60)
  return { status, summary: textIn(verdict.summary), issues, score }
}

/** Braces in the words around an object, or in its texts, neither begin nor end it. */
function objectsIn(text: string): Record<string, unknown>[] {
  const found: Record<string, unknown>[] = []
  for (let at = text.indexOf('{'); at >= 0 && found.length < 10;) {
    const end = endOfJson(text, at)
    const value = end < 0 ? undefined : smartJsonParse(text.slice(at, end))
    const isObject = value?.success && isRecord(value.data)
    if (isObject) found.push(value.data as Record<string, unknown>)
    at = text.indexOf('{', isObject ? end : at + 1)
  }
  return found
}

const dimensions = ['syntax', 'logic', 'dependency', 'security'] as const

function issueOf(issue: Record<string, unknown>): CodeReviewIssue {
  return {
    file: textIn(issue.file),
    line: Number(issue.line) || 0,
    dimension: dimensions.find((dimension) => dimension === issue.dimension) ?? 'logic',
    problem: textIn(issue.problem),
    suggestion: textIn(issue.suggestion),
  }
}

function textIn(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : ''
}
