import { useState } from 'react'
import type { AgentDefinition } from '../../../shared/hostApi/agentManager'
import type { Workspace } from '../../../shared/hostApi/workspace'
import { messageOf } from '../../../shared/result'
import { runAgent } from '../../stores/agents/runAgent'

interface RunStatus {
  isStarting?: boolean
  /** The conversation of the last run. */
  conversationId?: string
  problem?: string
}

/** The goal and status for running agents. All cards of the page share them. */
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
