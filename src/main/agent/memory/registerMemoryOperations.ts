import { resultWith, failure } from '../../../shared/result'
import type { ChatApi } from '../../../shared/hostApi/chat'
import type { Bridge } from '../../bridge/bridge'
import { goalMemory } from './GoalMemory'
import { memoryService } from './MemoryService'
import { projectMemory } from './ProjectMemory'

const maxAnswerLength = 500
const maxExcerptLength = 40

/** Lets the page list and delete the agent's lessons. */
export function registerMemoryOperations(bridge: Bridge): void {
  bridge.handle('memory', {
    listLessons: (userId) => resultWith(async () => ({ data: await memoryService.getAllLessons(userId) })),
    forgetUser: async (userId) => {
      await Promise.all([memoryService, goalMemory, projectMemory].map((memory) => memory.forgetUser(userId)))
    },
    deleteLessons: (ids) =>
      resultWith(async () => ({ data: { removed: await memoryService.deleteLessons(ids) } })),
  })
}

/** Stores a vote on an answer as a lesson, or deletes it when the vote is withdrawn. */
export const sendFeedback: ChatApi['sendFeedback'] = async ({ type, content, isTakenBack, ...place }) => {
  const text = content.slice(0, maxAnswerLength)
  if (!text.trim()) return failure('反馈内容为空')
  const isLiked = type === 'up'
  const lesson = {
    category: 'user-preference',
    summary: `用户${isLiked ? '认可' : '不认可'}回答：${text.slice(0, maxExcerptLength)}`,
    detail: isLiked
      ? `用户认为该回答符合预期，请继续保持类似方式。回答内容：${text}`
      : `用户认为该回答不符合预期，请避免类似方式。回答内容：${text}`,
  } as const
  if (isTakenBack) await memoryService.removeLesson(lesson, place)
  else await memoryService.appendLessons([lesson], place)
  return { success: true }
}
