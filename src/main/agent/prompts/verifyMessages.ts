import type { GateResult } from '../../../shared/agent/work'

/** Tells the model which project checks fail after it has declared its work complete. */
export function failureReport({
  verificationReport,
  gateResults,
}: {
  verificationReport: string
  gateResults: Record<string, GateResult>
}): string {
  const isOld = Object.values(gateResults).every(({ ok, isOld }) => ok || isOld)
  const parts = ['程序检查了你的改动，结果如下：', verificationReport, isOld ? '' : repairPrompt]
  return parts.filter(Boolean).join('\n\n')
}

const repairPrompt =
  '请修好你的改动带来的问题。确实修不好，或它与你的改动无关时，说明原因并再次收尾，用户会看到这个结果。'
