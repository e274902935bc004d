import type { PlanStep } from '../../../shared/agent/work'
import { AnswerStream } from '../task/stream/AnswerStream'
import type { AgentNode } from '../pipeline/nodes'

const order = `先不要动手。请用一两句话说明你对这个目标的理解，然后列出执行步骤：每步一行，以「1. 」「2. 」编号，不超过 8 步，每步说明要做成什么。不要写代码，也不要调用工具。`

/** Has the model say what it understood and in which steps it will work. */
export const nodeAnalyze: AgentNode = async (state, { llmProvider, stream, signal }) => {
  const told = new AnswerStream(stream, { answer: 'analyze', thinking: 'graph-thinking-analyze' })
  const { content, tokenUsage } = await llmProvider.chat(
    [...state.messages, { role: 'system', content: order }],
    { ...told.options, signal, temperature: 0.3 },
  )
  told.end()
  if (tokenUsage) stream.accumulateTokenUsage(tokenUsage)
  const plan = stepsOf(content)
  return {
    understanding: content.trim(),
    ...(content.trim() && {
      messages: [
        { role: 'assistant', content },
        { role: 'user', content: '请按此执行。' },
      ],
    }),
    ...(plan.length > 0 && { plan }),
    ...(tokenUsage && { tokenUsage }),
  }
}

function stepsOf(text: string): PlanStep[] {
  return [...text.matchAll(/^\s*(?:\*\*)?\d+[.、)）]\s*(.+)$/gm)].map(([, description = '']) => ({
    description: description.replaceAll('**', '').trim(),
    status: 'pending',
  }))
}
