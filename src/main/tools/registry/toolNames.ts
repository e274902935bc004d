// The few places where a tool's name counts.
// All else is asked of the tool itself (`BaseTool`).

export const TASK_COMPLETE_TOOL = 'task_complete'
export const TASK_INCOMPLETE_TOOL = 'task_incomplete'
export const NO_ACTION_NEEDED_TOOL = 'no_action_needed'

export const SHELL_TOOL = 'shell-exec'

/** Reads what a task is told to go by. */
export const SKILL_TOOL = 'skill-read'

/** With these a model ends its work. */
export const CLOSING_TOOLS: ReadonlySet<string> = new Set([
  NO_ACTION_NEEDED_TOOL,
  TASK_COMPLETE_TOOL,
  TASK_INCOMPLETE_TOOL,
])

/** An agent has these, whichever tools it is limited to. */
export const ALWAYS_OFFERED_TOOLS: ReadonlySet<string> = new Set([...CLOSING_TOOLS, SKILL_TOOL])

/** Names under which agents know some tools. */
export const TOOL_OF_AGENT_NAME: Readonly<Record<string, string>> = {
  'web-browser': 'web-browse',
  'docx-gen': 'docx-generate',
  'xlsx-gen': 'xlsx-generate',
  'pptx-gen': 'pptx-generate',
  'file-edit': 'replace-in-file',
}

/** Tools that write or remove the file that their arguments name. */
export const FILE_WRITE_TOOLS: ReadonlySet<string> = new Set([
  'file-write',
  'write-to-file',
  'file-append',
  'file-delete',
  'replace-in-file',
  'apply-patch',
  'code-insert',
  'code-edit',
])
