import { onlyAsks } from '../../classify/onlyAsks'
import { claimsToHaveChangedFiles } from './claimsToHaveChangedFiles'

/** What speaks against the end of the work. */
export interface Objection {
  /** What the model is told. */
  order: string
  /** What the user is told. Where there is nothing to tell, the answer stands when the model sticks to it. */
  notice?: string
}

export const tooLong: Objection = {
  order: '你的回答因长度限制被截断。请从中断处继续；内容很长时，分几次写入文件。',
  notice: '⚠️ 回答太长，中途断开了',
}
export const brokenCall: Objection = {
  order:
    '你的回答以一个不完整的工具调用结尾，无法读取，因此没有执行。请重新调用这个工具；内容很长时，分几次写入文件。',
  notice: '⚠️ 模型的操作没有写完整，因此没有执行',
}
const empty: Objection = {
  order: '你的回答是空的。请继续完成任务；全部完成后，用几句话说明结果，并调用 task_complete。',
  notice: '⚠️ 模型没有给出回答',
}
const notBegun: Objection = {
  order:
    '你当前没有调用工具，但任务尚未开始执行。请使用可用工具来执行任务。如果这是纯问答任务（如解释概念、回答问题），或确实无需操作，请调用 no_action_needed。',
}
const wayOut =
  '确实不再需要时调用 no_action_needed，做不到时调用 task_incomplete。不要把没有发生的事说成已经完成。'
const nothingChanged: Objection = {
  order: `你说已经改动了文件，但这次任务里没有任何写入或命令成功执行过，所以什么都没有改变。请现在真正调用工具完成。${wayOut}`,
  notice: '⚠️ 实际上没有改动任何文件',
}
const notDone = (missed: string[]): Objection => ({
  order: `这些操作没有成功，因此并没有发生：\n${missed.map((call) => `- ${call}`).join('\n')}
请现在真正完成它们；内容很长时，分几次写入。${wayOut}`,
  notice: `⚠️ 没有做成：${missed.join('、')}`,
})

interface Work {
  goal: string
  hasBegun: boolean
  /** Whether anything ran that can change files. */
  hasActed: boolean
  /** Changes that were called for and never came about, each in a few words. */
  missed: string[]
}

/** Models call done what never happened, and some only tell what they would do. Nothing when the answer may stand. */
export function objectionTo(answer: string, work: Work): Objection | undefined {
  const { goal, hasBegun, hasActed, missed } = work
  if (missed.length > 0) return notDone(missed)
  if (!answer.trim()) return empty
  if (onlyAsks(goal)) return undefined
  if (!hasActed && claimsToHaveChangedFiles(answer)) return nothingChanged
  return hasBegun ? undefined : notBegun
}
