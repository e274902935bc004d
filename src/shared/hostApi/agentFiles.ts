import type { AnswerWith, OperationResult } from '../result'

/** An agent written as a text (`.vesk`), in the folder of such files. */
export interface AgentFileEntry {
  fileName: string
  /** Without its ending. */
  baseName: string
  /** What the file says; its base name and the usual looks while it can't be read. */
  name: string
  description: string
  /** An emoji, or the name of an icon. */
  icon: string
  color: string
  /** ISO 8601. */
  updatedAt: string
}

export interface AgentFileContent {
  /** As stored. */
  content: string
  /** The agent of that name as a file, where that says something else. */
  current?: string
  agentsDir: string
}

export interface AgentFilesApi {
  /** The one that was changed last stands first. */
  list(): Promise<AnswerWith<{ files: AgentFileEntry[]; agentsDir: string }>>
  read(fileName: string): Promise<AnswerWith<AgentFileContent>>
  /** Also makes the agent of that name, or changes it. */
  save(fileName: string, content: string): Promise<AnswerWith<{ agentId: string }>>
  /** The agent stays. */
  delete(fileName: string): Promise<OperationResult>
  create(fileName: string, options?: AgentLooks): Promise<AnswerWith<{ fileName: string; content: string }>>
  import(agentId: string): Promise<AgentFileEnsured>
  /** Writes an agent's file where there is none of its name yet. */
  ensure(agentId: string): Promise<AgentFileEnsured>
}

export type AgentLooks = Partial<Pick<AgentFileEntry, 'name' | 'description' | 'icon' | 'color'>>

/** `warning`: why saving the file would change another agent. */
type AgentFileEnsured = AnswerWith<{ fileName: string; existed: boolean; warning?: string }>
