import { useState } from 'react'
import type { AgentTask } from './agentTask'
import { useTaskStore } from './useTaskStore'

/** The same list for as long as only running texts change: whoever draws those follows them by himself. */
export function useTasksOf(conversationId: string): AgentTask[] {
  const [whileShaped] = useState(() => {
    let last: AgentTask[] = []
    return (tasks: AgentTask[]) => {
      const isSame = tasks.length === last.length && tasks.every(({ shape }, at) => shape === last[at]?.shape)
      return isSame ? last : (last = tasks)
    }
  })
  return useTaskStore(({ tasks }) =>
    whileShaped(tasks.filter((task) => task.conversationId === conversationId)),
  )
}
