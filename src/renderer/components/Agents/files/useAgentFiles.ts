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
  /** Undefined until the list has been read; null if that failed. */
  files?: AgentFileEntry[] | null
  agentsDir: string
  open?: OpenFile
  /** Whether there are unsaved changes. */
  isDirty: boolean
  isBusy: boolean
  /** Errors that this page has found. */
  errors: { message: string; line: number }[]
  /** The number of errors that the language server has found. */
  lspCount: number
  /** The result of the last action. */
  statusText: string
  /** The file's text with the agent's current settings, if they differ from the file. */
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

export const showStatus = (statusText: string): void => useAgentFiles.setState({ statusText })

export async function loadFiles(): Promise<void> {
  const result = await hostApi.agentFiles.list().catch(failure)
  if (result.success) return useAgentFiles.setState({ files: result.files, agentsDir: result.agentsDir })
  useAgentFiles.setState(({ files = null }) => ({ files, statusText: `读取失败: ${result.error}` }))
}
