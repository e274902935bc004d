import { useState } from 'react'
import type { AgentDefinition } from '../../../shared/hostApi/agentManager'
import type { Workspace } from '../../../shared/hostApi/workspace'
import { messageOf } from '../../../shared/result'
import { runAgent } from '../../stores/agents/runAgent'

interface RunStatus {
  isStarting?: boolean
  /** Where the run that was started last can be read. */
  conversationId?: string
  problem?: string
}

/** What an agent is to do, and what has become of the last run. One for the whole page. */
export function useAgentRun(folder: Workspace | null) {
  const [goal, setGoal] = useState('')
  const [status, setStatus] = useState<RunStatus>({})
  const start = async (agent: AgentDefinition) => {
    setStatus({ isStarting: true })
    setStatus(
      await runAgent(agent, goal.trim(), folder).then(
        (conversationId) => ({ conversationId }),
        (error: unknown) => ({ problem: `❌ 启动出错：${messageOf(error)}` }),
      ),
    )
  }
  return { folder, goal, setGoal, status, start }
}

export type AgentRun = ReturnType<typeof useAgentRun>
