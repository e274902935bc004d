/** How the user wants a question in the chat to be answered. */
export interface ChatWishes {
  deepThink?: boolean
  search?: boolean
}

/** The page's two switches, in words that any model understands. Empty when both are off. */
export function describeWishes({ deepThink, search }: ChatWishes): string {
  const texts = [
    deepThink ? '请先深入、全面地思考，再给出答案。' : '',
    search ? '用户希望联网搜索，但这里不能联网：请依据已有知识回答，并说明内容可能不是最新的。' : '',
  ]
  return texts.filter(Boolean).join('\n')
}
