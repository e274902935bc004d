import { expect, it, vi } from 'vitest'
import type { PendingToolApproval } from '../../../shared/agent/work'
import { openTestWindow } from '../../storage/testStorage'

it('shows an approval that was asked for while the page was being reloaded', async () => {
  const approval = { approvalId: 'a', taskId: 'task-1' } as PendingToolApproval
  const hostApi = {
    database: { findById: async () => ({ id: 'task-1', goal: '清理' }), update: async () => ({}) },
    agent: {
      onEvent() {},
      onTaskMoved() {},
      onPendingToolApproval: (listener: (approval: PendingToolApproval) => void) => listener(approval),
      listRunning: async () => ({ taskIds: ['task-1'] }),
      listApprovals: async () => [approval],
      trajectory: { load: async () => ({ events: [] }) },
    },
  }
  Object.assign(openTestWindow(), { hostApi })
  vi.stubGlobal('hostApi', hostApi)
  vi.doMock('react', async (load) => ({
    ...(await load<typeof import('react')>()),
    useEffect: (run: () => void) => run(),
  }))
  const { useAgentEventBridge } = await import('./useAgentEventBridge')
  const { taskById } = await import('./useTaskStore')
  useAgentEventBridge()
  await vi.waitFor(() => expect(taskById('task-1')?.approvals).toEqual([approval]))
})
