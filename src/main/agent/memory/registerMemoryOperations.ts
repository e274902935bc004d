import { resultWith, failure } from '../../../shared/result'
import type { ChatApi } from '../../../shared/hostApi/chat'
import type { Bridge } from '../../bridge/bridge'
import { goalMemory } from './GoalMemory'
import { memoryService } from './MemoryService'
import { projectMemory } from './ProjectMemory'
import { lessonOfVote } from './votes'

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
  if (!content.trim()) return failure('反馈内容为空')
  const lesson = lessonOfVote(type === 'up', content)
  if (isTakenBack) await memoryService.removeLesson(lesson, place)
  else await memoryService.appendLessons([lesson], place)
  return { success: true }
}
