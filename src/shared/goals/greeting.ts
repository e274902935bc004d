/**
 * Tests a trimmed goal, in any case of letters, against short phrases of greeting or consent.
 */
const consents = 'ok|好的|嗯|👍'
const greetings = `你好|嗨|hi|hello|hey|在吗|谢谢|感谢|${consents}|再见|bye|test|测试`
const between = '[\\s，。！？,.!?~～呀啊哦哈]*'

const beginning = new RegExp(`^(?:${greetings})`, 'iu')
const onlyGreeting = new RegExp(`^(?:(?:${greetings})${between})+$`, 'iu')
/**
 * No question mark may follow here, so "ok?" counts as a greeting but not as consent.
 */
const onlyConsent = new RegExp(`^(?:(?:${consents})[\\s，。！,.!~～]*)+$`, 'iu')

export const startsWithGreeting = (goal: string): boolean => beginning.test(goal.trim())

export const isGreeting = (goal: string): boolean => onlyGreeting.test(goal.trim())

/** What a user also says to let the agent go on. */
export const isConsent = (goal: string): boolean => onlyConsent.test(goal.trim())
