// The few tool names that other code depends on. Everything else is a property of the tool itself (`BaseTool`).

export const TASK_COMPLETE_TOOL = 'task_complete'
export const TASK_INCOMPLETE_TOOL = 'task_incomplete'
export const NO_ACTION_NEEDED_TOOL = 'no_action_needed'

export const SHELL_TOOL = 'shell-exec'

/** Reads the instructions of a skill. */
export const SKILL_TOOL = 'skill-read'

/** The tools that a model calls to end its work. */
export const CLOSING_TOOLS: ReadonlySet<string> = new Set([
  NO_ACTION_NEEDED_TOOL,
  TASK_COMPLETE_TOOL,
  TASK_INCOMPLETE_TOOL,
])

/** The tools that every agent has, even if it is limited to others. */
export const ALWAYS_OFFERED_TOOLS: ReadonlySet<string> = new Set([...CLOSING_TOOLS, SKILL_TOOL])

/** Alternative tool names in the definitions of agents. */
export const TOOL_ALIASES_IN_AGENTS: Readonly<Record<string, string>> = {
  'web-browser': 'web-browse',
  'docx-gen': 'docx-generate',
  'xlsx-gen': 'xlsx-generate',
  'pptx-gen': 'pptx-generate',
  'file-edit': 'replace-in-file',
}

/** The tools that write or delete the file given in their arguments. */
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
