const question =
  /[?？吗呢]\s*$|^(?:请?(?:解释|说明|介绍|讲讲)|什么|为什么|怎么|如何|谁|哪|what|why|how|who|which|explain)/i

export function isQuestion(goal: string): boolean {
  return question.test(goal.trim())
}

/** Some models only tell what they would do. Nothing when the answer may stand. */
export function reminderFor(text: string, hasWorked: boolean, goal: string): string | undefined {
  if (!text.trim())
    return '你的回答是空的。请继续完成任务；全部完成后，用几句话说明结果，并调用 task_complete。'
  if (hasWorked || isQuestion(goal)) return undefined
  return '你当前没有调用工具，但任务尚未开始执行。请使用可用工具来执行任务。如果这是纯问答任务（如解释概念、回答问题），或确实无需操作，请调用 no_action_needed。'
}
