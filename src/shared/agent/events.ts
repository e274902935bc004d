import type { TurnEnding } from './ending'
import type { ToolDisplay } from '../tools'
import type { DecisionAnswer } from './decisionAnswer'
import type { TokenUsage } from './usage'
import type { BackupDiff, FileChangeInfo, GeneratedFile, ToolExecutionRecord } from './work'

type AgentStepType = 'stream' | 'tool_call' | 'tool_result'

export interface AgentStepMetadata {
  streamGroupId?: string
  isStreaming?: boolean
  isDelta?: boolean
  /** Every delta is new text: the page need not check for overlaps. */
  pure?: boolean
  isOperation?: boolean
  toolName?: string
  /** The tool's label and icon; absent when the tool defines none. */
  display?: ToolDisplay
  /** The tool can only read, so the page shows its calls less prominently. */
  onlyReads?: boolean
  toolPurpose?: string
  args?: Record<string, unknown>
  result?: string
  status?: string
  backupId?: string
  /** The task's folder. */
  cwd?: string
  /** The folder in which a command starts. It may differ from the task's folder. */
  folder?: string
  /** The last lines of the call's output. */
  output?: string
  /** Marks this step as the first or last one of a team role. */
  role?: RolePart
}

/**
 * One role's part of a team's work. Roles work one after another: all steps between its first and last step belong to
 * it.
 */
export interface RolePart {
  /** `team-<id>-<index>`; the stream groups of the role's texts start with it and a slash. */
  group: string
  id: string
  name: string
  emoji: string
  /** Absent while the role is working. */
  end?: 'completed' | 'failed' | 'waiting'
}

export interface AgentStep {
  id: string
  type: AgentStepType
  content: string
  timestamp: number
  metadata: AgentStepMetadata
}

/** A question to the user during a task. */
export interface DecisionPrompt {
  promptId: string
  taskId?: string
  type: 'error_recovery' | 'plan_approval' | 'step_confirm' | 'workspace'
  /** The tool call that waits for the answer. */
  call?: Pick<AgentStepMetadata, 'toolName' | 'display' | 'args' | 'cwd'> & {
    /** The change that the call would make to a text file. */
    diff?: BackupDiff
  }
  /** The user picks from `items`. */
  multiSelect?: boolean
  items?: PromptRequirementItem[]
  question: string
  options: string[]
  textInput?: boolean
  placeholder?: string
  suggestions?: string[]
  /** The folder that the user trusts with the first option, and doesn't with the second. */
  trustedFolder?: string
}

/** A requirement to pick, replace or leave out. */
export interface PromptRequirementItem {
  id: string
  label: string
  desc?: string
  sub?: string
  /** When it counts as done. */
  acc?: string
  tags?: string[]
}

export interface DecisionResult {
  /** Negative when the user chose none of the options. */
  choiceIndex: number
  /** The option's text or the user's own words; empty for every other kind of answer. */
  choiceText: string
  /** The parsed answer. */
  answer: DecisionAnswer
  timedOut: boolean
}

export interface FileProgress {
  name: string
  path?: string
  type: string
  status: 'generating' | 'done'
}

/** The data of each event type. */
export interface AgentEventData {
  step: AgentStep
  stream: AgentStep
  status_change: { status: string; message: string; tokenUsage?: TokenUsage }
  /** The last lines of a running call's output. They replace those sent before. */
  tool_output: { id: string; output: string }
  /** Whether the task is running something that the user can skip. `check` names one of the project's own checks. */
  skippable: { canSkip: boolean; check?: { name: string; command?: string } }
  /**
   * `contextTokens` is the size of the latest request with its answer: the next request sends all of it again.
   * `tokenUsage` is the sum so far.
   */
  context: { contextTokens: number; tokenUsage?: TokenUsage }
  error: { error: string }
  complete: {
    result: string
    /** The model's answer alone, without the program's remarks in `result`. */
    answer?: string
    files: GeneratedFile[]
    toolExecutions: ToolExecutionRecord[]
    tokenUsage?: TokenUsage
    /** Absent when the task failed with an error or was stopped. */
    ending?: TurnEnding
    /** The turn has changed no file, as far as the program can see every change. */
    hasChangedNothing?: boolean
  }
  user_prompt: DecisionPrompt
  /** A question or approval was answered or has timed out. Those still open are closed when their task ends. */
  question_closed: { id: string }
  file_progress: { files: FileProgress[] }
  file_change: FileChangeInfo
}

/** One event of a task's stream. Each line of the task's trajectory file is such a record. */
export type AgentEvent = {
  [Type in keyof AgentEventData]: { type: Type; data: AgentEventData[Type]; taskId: string }
}[keyof AgentEventData]
