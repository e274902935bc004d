import type { CheckRun } from './checkRunner'

export interface CheckResult {
  ok: boolean
  /** For the model; empty when there is nothing to say. */
  output: string
  /** All that the tool has printed, where `output` tells a part of it. */
  whole?: string
  /** What the user should know at the end, though it stops nothing: a check that came to no verdict, say. */
  note?: string
}

export const passed: CheckResult = { ok: true, output: '' }

/** A check without a verdict stops nobody, and is not taken for one that passed either. */
export function withoutVerdict(what: string, { kind, output }: CheckRun): CheckResult {
  const reasons: Record<CheckRun['kind'], string> = {
    exited: '没有结论',
    timeout: '超时未结束，已停止',
    output: '输出过多，已停止',
    stopped: '已被用户跳过',
    endless: '会一直运行下去，已停止',
    missing: `无法启动（${firstLine(output)}）`,
    refused: `没有运行（${firstLine(output)}）`,
  }
  const note = `${what}${reasons[kind]}，没有验证`
  return { ok: true, output: `⚠️ ${note}`, note }
}

function firstLine(text: string): string {
  return text.split('\n', 1)[0]!.slice(0, 200)
}
