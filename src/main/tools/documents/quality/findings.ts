type Severity = 'critical' | 'major' | 'minor'

/** A difference between a document and the standard of its type. */
export interface FormatIssue {
  severity: Severity
  detail: string
}

/** Collects the issues that a check finds. */
export class Findings {
  readonly issues: FormatIssue[] = []

  add(severity: Severity, detail: string): void {
    this.issues.push({ severity, detail })
  }
}

const weights: Record<Severity, number> = { critical: 30, major: 15, minor: 5 }
const passingScore = 70

/** Returns a summary of the issues for the model, or no lines if the document is good enough. */
export function summarizeIssues(issues: FormatIssue[]): string[] {
  const score = Math.max(0, 100 - issues.reduce((lost, { severity }) => lost + weights[severity], 0))
  const countOf = (severity: Severity) => issues.filter((issue) => issue.severity === severity).length
  if (score >= passingScore && countOf('critical') === 0) return []
  const lines = [
    `⚠️ 文档格式校验未通过 (${score} 分)，发现 ${countOf('critical')} 个阻塞问题、${countOf('major')} 个重要问题、${countOf('minor')} 个建议`,
    ...issues.map(({ detail }) => `- ${detail}`),
  ]
  return [lines.join('\n')]
}
