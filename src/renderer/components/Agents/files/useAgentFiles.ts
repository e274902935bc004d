import { create } from 'zustand'
import type { AgentFileEntry } from '../../../../shared/hostApi/agentFiles'
import { failure } from '../../../../shared/result'
import type { monaco } from '../../CodeEditor/monaco'

export interface OpenFile {
  fileName: string
  path: string
  model: monaco.editor.ITextModel
}

interface AgentFiles {
  /** Missing until they are known; null when they can't be read. */
  files?: AgentFileEntry[] | null
  agentsDir: string
  open?: OpenFile
  /** It was changed since it was opened or saved. */
  isDirty: boolean
  isBusy: boolean
  /** What the page itself finds wrong. */
  errors: { message: string; line: number }[]
  /** How much the language server does. */
  lspCount: number
  /** How the last thing went that was done. */
  statusText: string
  /** The open file as the list of agents would write it, where that says something else. */
  current?: string
}

export const useAgentFiles = create<AgentFiles>()(() => ({
  agentsDir: '',
  isDirty: false,
  isBusy: false,
  errors: [],
  lspCount: 0,
  statusText: '',
}))

export const tell = (statusText: string): void => useAgentFiles.setState({ statusText })

export async function loadFiles(): Promise<void> {
  const answer = await hostApi.agentFiles.list().catch(failure)
  if (answer.success) return useAgentFiles.setState({ files: answer.files, agentsDir: answer.agentsDir })
  useAgentFiles.setState(({ files = null }) => ({ files, statusText: `读取失败: ${answer.error}` }))
}
