import type { PlanStep } from '../../../shared/agent/work'
import { FILE_WRITE_TOOLS } from '../../tools/registry/toolNames'

interface ToolDecisionGuideInput {
  goal: string
  /** The goal is done with an answer: nobody has to write. */
  onlyAsks: boolean
  /** The latest last. */
  recentToolCalls: readonly { name: string }[]
  /** How many files the model has read. */
  readFiles: number
  plan: readonly PlanStep[]
  /** What the run began with lies far behind, or was shortened since. */
  isLong: boolean
}

/** To know a project takes some looks. */
const manyLooks = 8
const longestGoal = 500
const mostSteps = 10
const exploring = /file-read|file-list|file-search|content-search|list-dir/i

/**
 * What a round's request says of where the work stands; empty as long as all goes well and the goal is in view. It is
 * no part of the conversation, so each word in it is paid for anew.
 */
export function buildToolDecisionGuide(input: ToolDecisionGuideInput): string {
  const { isLong, plan } = input
  const goal = cleanGuideText(input.goal, longestGoal)
  return [hasReadEnough(input), isLong && goal && `任务目标：「${goal}」`, isLong && planSection(plan)]
    .filter(Boolean)
    .join('\n')
}

function hasReadEnough(input: ToolDecisionGuideInput): string | undefined {
  const { recentToolCalls: calls, readFiles, onlyAsks } = input
  const isOnlyLooking =
    calls.length >= manyLooks &&
    calls.slice(-manyLooks).every(({ name }) => exploring.test(name)) &&
    !calls.some(({ name }) => FILE_WRITE_TOOLS.has(name))
  if (!isOnlyLooking || onlyAsks || readFiles === 0) return undefined
  return `【读够了就写】你已读取 ${readFiles} 个文件，上下文足够判断要改/写哪些代码——不要再翻目录或重读来「再确认」，立即动手写（file-write 新建 / replace-in-file 定点改）。`
}

function planSection(plan: readonly PlanStep[]): string | undefined {
  const open = plan.map((step, at) => ({ ...step, number: at + 1 })).filter(({ status }) => status !== 'done')
  if (open.length === 0) return undefined
  const steps = open.slice(0, mostSteps).map(({ number, status, description }) => {
    const mark = status === 'failed' ? '❌' : status === 'running' ? '🔄' : '⬜'
    return `${number}. ${mark} ${cleanGuideText(description, 80)}`
  })
  return [
    `【执行计划·剩余 ${open.length} 步（共 ${plan.length} 步）】`,
    ...steps,
    '推进第一个未完成步骤：需要编辑/新建文件就落实该编辑，别停在"再看看"。',
  ].join('\n')
}

/** One line without code blocks and Markdown's marks. */
function cleanGuideText(text: string, limit: number): string {
  return text
    .replace(/```.*?```/gs, ' ')
    .replace(/[#>*_`~|]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, limit)
}
