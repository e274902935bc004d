import type { ResultWith, OperationResult } from '../result'

/** An agent that is defined in a text file (`.vesk`). */
export interface AgentFileEntry {
  fileName: string
  /** The file name without its extension. */
  baseName: string
  /**
   * The name from the file. If the file can't be read, `name` is the base name, and the other fields have default
   * values.
   */
  name: string
  description: string
  /** An emoji or the name of an icon. */
  icon: string
  color: string
  /** ISO 8601. */
  updatedAt: string
}

export interface AgentFileContent {
  /** The file's text. */
  content: string
  /** The current agent of this name as a file's text, when it differs from `content`. */
  current?: string
  agentsDir: string
}

export interface AgentFilesApi {
  /** Returns the files, the last changed one first. */
  list(): Promise<ResultWith<{ files: AgentFileEntry[]; agentsDir: string }>>
  read(fileName: string): Promise<ResultWith<AgentFileContent>>
  /** Saves the file, and creates or updates the agent of that name. */
  save(fileName: string, content: string): Promise<ResultWith<{ agentId: string }>>
  /** Deletes the file, but not its agent. */
  delete(fileName: string): Promise<OperationResult>
  create(fileName: string, options?: AgentLooks): Promise<ResultWith<{ fileName: string; content: string }>>
  import(agentId: string): Promise<AgentFileEnsured>
  /** Creates the agent's file if no file of that name exists. */
  ensure(agentId: string): Promise<AgentFileEnsured>
}

export type AgentLooks = Partial<Pick<AgentFileEntry, 'name' | 'description' | 'icon' | 'color'>>

/** `warning`: why saving the file would change another agent. */
type AgentFileEnsured = ResultWith<{ fileName: string; existed: boolean; warning?: string }>
