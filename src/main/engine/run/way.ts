import type { TaskRunMetadata } from '../state/options'

/** How a request is answered: by one model call, by the pipeline, or by whichever its kind asks for. */
export type Way = 'empty' | 'ask' | 'graph' | 'classify'

const onlyGreeting =
  /^(?:(?:你好|嗨|hi|hello|hey|在吗|谢谢|感谢|ok|好的|嗯|👍|再见|bye|test|测试)[\s，。！？,.!?~～呀啊哦哈]*)+$/iu
const consent = /^(?:(?:ok|好的|嗯|👍)[\s，。！,.!~～]*)+$/iu

export function wayOf(goal: string, metadata: TaskRunMetadata): Way {
  const text = goal.trim()
  const isAnswerToAgent = consent.test(text) && (metadata.conversationHistory?.length ?? 0) > 0
  if (!text) return 'empty'
  if (metadata._debugMode === 'analysis-only') return 'classify'
  if (metadata.mode === 'ask') return 'ask'
  if (onlyGreeting.test(text) && !isAnswerToAgent) return 'ask'
  return !metadata.mode || metadata.mode === 'craft' || metadata.mode === 'plan' ? 'graph' : 'classify'
}
