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
  /** Every delta stands for itself; the page need not look for overlaps. */
  pure?: boolean
  isOperation?: boolean
  toolName?: string
  /** How the tool wants its calls named and drawn; absent when it says nothing. */
  display?: ToolDisplay
  /** The tool can do nothing else: little hangs on one call. */
  onlyReads?: boolean
  toolPurpose?: string
  args?: Record<string, unknown>
  result?: string
  status?: string
  backupId?: string
  /** The task's folder. */
  cwd?: string
  /** Where a command begins: its task may have gone elsewhere. */
  folder?: string
  /** The last lines that the call has printed. */
  output?: string
  /** With this line the part of a team's role begins or ends. */
  role?: RolePart
}

/** A role's part of a team's work. The parts follow one another: all steps between its first and last line are its own. */
export interface RolePart {
  /** `team-<id>-<place>`; the groups of its texts begin with it and a slash. */
  group: string
  id: string
  name: string
  emoji: string
  /** Absent while it is at work. */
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
    /** What it would change in a text file. */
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
  /** Below 0 when no option was meant. */
  choiceIndex: number
  /** The option's text or the user's own words; empty for any other answer. */
  choiceText: string
  /** What stands in place of words. */
  answer: DecisionAnswer
  timedOut: boolean
}

export interface FileProgress {
  name: string
  path?: string
  type: string
  status: 'generating' | 'done'
}

/** What each type of event carries. */
export interface AgentEventData {
  step: AgentStep
  stream: AgentStep
  status_change: { status: string; message: string; tokenUsage?: TokenUsage }
  /** The last lines that a running call has printed, in place of those before. */
  tool_output: { id: string; output: string }
  /** Whether something runs that the user need not wait for. */
  skippable: { canSkip: boolean }
  /** What the latest request took with its answer: the next one sends it all again. */
  context: { contextTokens: number }
  error: { error: string }
  complete: {
    result: string
    /** What the model has answered, without what the result tells the user beside it. */
    answer?: string
    files: GeneratedFile[]
    toolExecutions: ToolExecutionRecord[]
    tokenUsage?: TokenUsage
    /** Absent when the task broke off with an error or was stopped. */
    ending?: TurnEnding
  }
  user_prompt: DecisionPrompt
  /** A question or approval was answered or ran out of time. One that is still open ends with its task. */
  question_closed: { id: string }
  file_progress: { files: FileProgress[] }
  file_change: FileChangeInfo
}

/** One event of a task's stream; the same record is a line of its trajectory file. */
export type AgentEvent = {
  [Type in keyof AgentEventData]: { type: Type; data: AgentEventData[Type]; taskId: string }
}[keyof AgentEventData]
