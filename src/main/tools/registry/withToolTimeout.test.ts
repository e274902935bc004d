import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { DeployTool } from '../commands/deploy/DeployTool'
import { FileReadTool } from '../files/FileReadTool'
import { FolderSearch } from '../../workspace/search/FolderSearch'
import { withToolTimeout } from './withToolTimeout'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const fileRead = new FileReadTool({ access: (_file, action) => action(), search: new FolderSearch() })

it.each([
  { name: 'file-read', seconds: 90, tool: fileRead },
  { name: 'deploy', seconds: 200, tool: new DeployTool() },
])('stops $name after $seconds s', async ({ name, seconds, tool }) => {
  const settled = vi.fn<(error: Error) => void>()
  let receivedSignal: AbortSignal | undefined
  const work = (signal: AbortSignal) => {
    receivedSignal = signal
    return new Promise(() => {})
  }
  void withToolTimeout(tool, new AbortController().signal, work).catch(settled)
  await vi.advanceTimersByTimeAsync(seconds * 1000 - 1)
  expect(settled).not.toHaveBeenCalled()
  expect(receivedSignal?.aborted).toBe(false)
  await vi.advanceTimersByTimeAsync(1)
  expect(settled.mock.lastCall?.[0].message).toContain(`工具 "${name}" 执行超时（${seconds}s）`)
  expect(receivedSignal?.aborted).toBe(true)
})
