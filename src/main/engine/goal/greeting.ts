/**
 * Only the start has to match, so a longer request that opens with a greeting counts too.
 */
const greeting = /^(?:你好|嗨|hi|hello|hey|在吗|谢谢|感谢|ok|好的|嗯|👍|再见|bye|test|测试)/iu

export function startsWithGreeting(goal: string): boolean {
  return greeting.test(goal.trim())
}
