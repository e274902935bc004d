/** How the user wants a question in the chat to be answered. */
export interface ChatSwitches {
  deepThink?: boolean
  search?: boolean
}

/** Describes the page's two switches in a text for the model. Empty when both are off. */
export function describeChatSwitches({ deepThink, search }: ChatSwitches): string {
  const texts = [
    deepThink ? '请先深入、全面地思考，再给出答案。' : '',
    search ? '用户希望联网搜索，但这里不能联网：请依据已有知识回答，并说明内容可能不是最新的。' : '',
  ]
  return texts.filter(Boolean).join('\n')
}
