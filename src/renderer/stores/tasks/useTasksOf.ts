import { useState } from 'react'
import type { AgentTask } from './agentTask'
import { useTaskStore } from './useTaskStore'

/**
 * Returns the tasks of a conversation. The array stays the same while only streaming texts change; components
 * that show those must subscribe to them.
 */
export function useTasksOf(conversationId: string): AgentTask[] {
  const [keepIfUnchanged] = useState(() => {
    let last: AgentTask[] = []
    return (tasks: AgentTask[]) => {
      const isSame = tasks.length === last.length && tasks.every(({ shape }, at) => shape === last[at]?.shape)
      return isSame ? last : (last = tasks)
    }
  })
  return useTaskStore(({ tasks }) =>
    keepIfUnchanged(tasks.filter((task) => task.conversationId === conversationId)),
  )
}
