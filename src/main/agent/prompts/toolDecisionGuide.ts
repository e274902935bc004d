import type { PlanStep } from '../../../shared/agent/work'

interface ToolDecisionGuideInput {
  goal: string
  plan: readonly PlanStep[]
}

const longestGoal = 500
const mostSteps = 10

/**
 * Says where the work of a long run stands. It is no part of the conversation, so each word in it is paid for in each
 * round.
 */
export function buildToolDecisionGuide({ goal, plan }: ToolDecisionGuideInput): string {
  return [goal && `任务目标：「${inOneLine(goal, longestGoal)}」`, planSection(plan)]
    .filter(Boolean)
    .join('\n')
}

function planSection(plan: readonly PlanStep[]): string | undefined {
  const open = plan.map((step, at) => ({ ...step, number: at + 1 })).filter(({ status }) => status !== 'done')
  if (open.length === 0) return undefined
  const steps = open.slice(0, mostSteps).map(({ number, status, description }) => {
    const mark = status === 'failed' ? '❌' : status === 'running' ? '🔄' : '⬜'
    return `${number}. ${mark} ${inOneLine(description, 80)}`
  })
  return [`【执行计划·剩余 ${open.length} 步（共 ${plan.length} 步）】`, ...steps].join('\n')
}

const inOneLine = (text: string, limit: number): string => text.replace(/\s+/g, ' ').trim().slice(0, limit)
