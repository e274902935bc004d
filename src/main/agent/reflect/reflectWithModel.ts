import { hasSucceeded } from '../../../shared/agent/ending'
import type { TokenUsage } from '../../../shared/agent/usage'
import { isRecord, textOf } from '../../../shared/record'
import { maskSecrets } from '../../base/program/maskSecrets'
import type { LLMProvider } from '../../models/request/types'
import { smartJsonParse } from '../answers/json'
import { lessonCategories, type NewLesson } from '../memory/MemoryService'
import type { AgentState } from '../task/state/AgentState'

interface Reflection {
  lessons: NewLesson[]
  tokenUsage?: TokenUsage
}

const timeoutMs = 20_000
const maxRuns = 12
const maxLessons = 3

/**
 * Asks the model for lessons for later tasks. Never throws: returns no lessons if the request fails or the answer is
 * invalid.
 */
export async function reflectWithModel(
  llm: LLMProvider,
  state: AgentState,
  stop: AbortSignal,
): Promise<Reflection> {
  try {
    const messages = [
      { role: 'system' as const, content: instructions },
      { role: 'user' as const, content: maskSecrets(describeTask(state)) },
    ]
    const signal = AbortSignal.any([stop, AbortSignal.timeout(timeoutMs)])
    const options = { temperature: 0.2, maxTokens: 800, signal }
    const { content, tokenUsage: used } = await llm.chat(messages, options)
    const answer = smartJsonParse(content)
    if (!answer.success || !Array.isArray(answer.data)) return { lessons: [] }
    const lessons = answer.data.slice(0, maxLessons).flatMap((lesson) => readLesson(lesson) ?? [])
    if (!used) return { lessons }
    const { prompt, completion } = used
    return { lessons, tokenUsage: { prompt, completion, total: prompt + completion } }
  } catch {
    return { lessons: [] }
  }
}

const instructions = `从这个任务的记录里找出对以后的任务有用的经验，最多 3 条。每条写明原因和正确的做法，摘要里带上关键词。没有值得记下的（例如测试本来就该失败）就写 []。
category 是 error-pattern（错误模式）、best-practice（最佳实践）、tool-usage（工具用法）或 user-preference（用户偏好）。
只输出 JSON 数组：
[{"category":"error-pattern","summary":"简短摘要（含关键词）","detail":"根因分析 + 正确做法"}]`

function describeTask({ goal, ending, plan, toolExecutions, gateResults }: AgentState): string {
  const open = plan.filter((step) => step.status !== 'done')
  const names = open.map(({ description }) => description.slice(0, 40)).join('; ') || '无'
  const runs = toolExecutions.slice(-maxRuns).map(({ name, duration, args, success, result }) => {
    const time = duration ? ` (${(duration / 1000).toFixed(1)}s)` : ''
    const outcome = success ? '✅成功' : `❌失败 ${briefly(result)}`
    return `- ${name}${time}: args=${JSON.stringify(args).slice(0, 100)} → ${outcome}`
  })
  const gates = Object.entries(gateResults)
    .filter(([, { ok }]) => !ok)
    .map(([gate, { detail }]) => `- ${gate}: ${detail.slice(0, 150) || '未通过'}`)
  return [
    `任务目标：${goal.slice(0, 300)}`,
    `任务结果：${ending && hasSucceeded(ending) ? '成功' : '未完成'}`,
    `步骤完成情况：${plan.length > 0 ? `${plan.length - open.length}/${plan.length} 步完成，未完成：${names}` : '无计划步骤'}`,
    '工具调用记录：',
    ...(runs.length > 0 ? runs : ['- 无工具调用']),
    ...(gates.length > 0 ? ['', '验证器失败门禁：', ...gates, '（请针对这些失败点分析根因与正确做法）'] : []),
    '请分析执行过程中的根因和可复用经验，输出 JSON 数组。',
  ].join('\n')
}

/** Shortens a result. Commands tell at the end why they have failed. */
const briefly = (result: string) =>
  result.length > 300 ? `${result.slice(0, 100)} … ${result.slice(-200)}` : result

function readLesson(value: unknown): NewLesson | undefined {
  if (!isRecord(value)) return undefined
  const category = lessonCategories.find((known) => known === value.category)
  const summary = textOf(value.summary).slice(0, 100)
  return category && summary.trim()
    ? { category, summary, detail: textOf(value.detail).slice(0, 300) }
    : undefined
}
