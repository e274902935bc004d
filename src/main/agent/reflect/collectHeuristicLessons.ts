import { parseRecord } from '../../../shared/record'
import type { NewLesson } from '../memory/MemoryService'
import type { AgentState } from '../task/state/AgentState'

const slowMs = 10_000

/** What the calls and checks of a task teach without any thought. */
export function collectHeuristicLessons({
  toolExecutions,
  gateResults,
}: Pick<AgentState, 'toolExecutions' | 'gateResults'>): NewLesson[] {
  const lessons: NewLesson[] = []
  const isKnown = (name: string) =>
    lessons.some(({ category, summary }) => category === 'error-pattern' && summary.includes(name))
  for (const { name, success, isDeclined, duration, args, result } of toolExecutions) {
    if (success && duration > slowMs)
      lessons.push({
        category: 'tool-usage',
        summary: `工具 ${name} 耗时较长 (${(duration / 1000).toFixed(1)}s)`,
        detail: `参数: ${JSON.stringify(args).slice(0, 100)}`,
        isMinor: true,
      })
    if (!success && !isDeclined && !isKnown(name))
      lessons.push({
        category: 'error-pattern',
        summary: `工具 ${name} 执行失败`,
        detail: `错误: ${errorIn(result).slice(0, 200)}`,
      })
  }
  for (const [gate, { ok, detail }] of Object.entries(gateResults)) {
    if (ok || isKnown(gate)) continue
    lessons.push({
      category: 'error-pattern',
      summary: `质量门禁 ${gate} 未通过`,
      detail: detail ? `失败原因: ${detail.slice(0, 200)}` : '需在后续任务中优先修复对应门禁',
    })
  }
  return lessons
}

/** The fields of a result are no lesson, nor is where it ran. */
function errorIn(result: string): string {
  const { error, stderr, stdout } = parseRecord(result) ?? {}
  const texts = [error, stderr, stdout].filter((text) => typeof text === 'string')
  return texts.find((text) => text.trim()) ?? result
}
