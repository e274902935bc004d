// The few places where a tool's name counts: what is offered when, and tools that are known by name alone.
// All else is asked of the tool itself (`BaseTool`).

export const TASK_COMPLETE_TOOL = 'task_complete'
export const TASK_INCOMPLETE_TOOL = 'task_incomplete'
export const NO_ACTION_NEEDED_TOOL = 'no_action_needed'

export const SHELL_TOOL = 'shell-exec'

/** With these a model ends its work; they are always offered. */
export const CLOSING_TOOLS: ReadonlySet<string> = new Set([
  NO_ACTION_NEEDED_TOOL,
  TASK_COMPLETE_TOOL,
  TASK_INCOMPLETE_TOOL,
])

/** Tools that only some categories of tasks get; in the others every tool but these is offered. */
export const RESERVED_TOOLS: Readonly<Record<string, readonly string[]>> = {
  'code-exec': ['code-task', 'tool-task'],
  'image-gen': ['tool-task'],
}

/** A question gets what helps to look things up, and the common file tools. */
export const QUESTION_TOOLS: ReadonlySet<string> = new Set([
  'shell-exec',
  'http-client',
  'file-read',
  'file-write',
  'file-append',
  'file-delete',
  'file-list',
  'code-insert',
  'replace-in-file',
  'write-to-file',
  'apply-patch',
  'file-search',
  'content-search',
  'read_file',
  'read_text_file',
  'read_multiple_files',
  'read_media_file',
  'screenshot-page',
  'write_file',
  'edit_file',
  'create_directory',
  'list_directory',
  'list_directory_with_sizes',
  'directory_tree',
  'file-list-tree',
  'move_file',
  'search_files',
  'get_file_info',
  'list_allowed_directories',
  'create_or_update_file',
  'web_fetch',
  'web-browse',
  ...CLOSING_TOOLS,
])

/** The user's search switch takes these away. */
export const SEARCH_TOOLS: ReadonlySet<string> = new Set(['web_fetch', 'web-browse'])

/** Names under which agents know some tools. */
export const TOOL_OF_AGENT_NAME: Readonly<Record<string, string>> = {
  'web-browser': 'web-browse',
  'docx-gen': 'docx-generate',
  'xlsx-gen': 'xlsx-generate',
  'pptx-gen': 'pptx-generate',
  'file-edit': 'replace-in-file',
}

/** Tools that write a whole file, or remove it. */
const FILE_CREATE_TOOLS = [
  'file-write',
  'write-to-file',
  'write_text_file',
  'file-create',
  'create-file',
  'file-append',
  'file-modify',
  'file-patch',
  'file-edit',
  'code-writer',
  'write-code',
  'file-delete',
]

/** Tools that change a part of a file. */
const FILE_REPLACE_TOOLS = [
  'replace-in-file',
  'apply-patch',
  'code-edit',
  'code-edit-multi',
  'code-refactor',
  'code-split',
  'code-insert',
  'file-edit',
]

/** Of a plugin's or a server's tool with such a name one knows which file it writes, though it says nothing itself. */
export const FILE_WRITE_TOOLS: ReadonlySet<string> = new Set([...FILE_CREATE_TOOLS, ...FILE_REPLACE_TOOLS])

/** How much may go wrong with what a plan names: a tool or an action of that name. */
export const RISK_OF_NAME: Readonly<Record<string, 'low' | 'medium' | 'high'>> = {
  read_file: 'low',
  search_file: 'low',
  search_content: 'low',
  list_dir: 'low',
  web_search: 'low',
  web_fetch: 'low',
  replace_in_file: 'medium',
  write_to_file: 'medium',
  'file-write': 'medium',
  'file-edit': 'medium',
  rename_file: 'medium',
  copy_file: 'medium',
  delete_file: 'high',
  execute_command: 'high',
  'shell-exec': 'high',
  git_commit: 'high',
  git_push: 'high',
  npm_install: 'high',
  run_shell: 'high',
  start_process: 'high',
  'terminal-exec': 'high',
}
