/** Tools that write a whole file, or remove it. */
export const FILE_CREATE_TOOLS: ReadonlySet<string> = new Set([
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
])

/** Tools that change a part of a file. */
export const FILE_REPLACE_TOOLS: ReadonlySet<string> = new Set([
  'replace-in-file',
  'apply-patch',
  'code-edit',
  'code-edit-multi',
  'code-refactor',
  'code-split',
  'code-insert',
  'file-edit',
])

export const FILE_WRITE_TOOLS: ReadonlySet<string> = new Set([...FILE_CREATE_TOOLS, ...FILE_REPLACE_TOOLS])

/** All through which files may change, commands too. */
export const FILE_MUTATION_TOOLS: ReadonlySet<string> = new Set([
  ...FILE_WRITE_TOOLS,
  'shell-exec',
  'command-exec',
  'terminal',
])

export const READ_TOOL_NAMES: ReadonlySet<string> = new Set([
  'file-read',
  'read-text-file',
  'read_text_file',
  'read-file',
  'read_multiple_files',
])

/** So many identical calls in a row count as repetition. */
export const MAX_CONSECUTIVE_REPEAT = 3

/** With these a model ends its work; they are always offered. */
export const CLOSING_TOOLS: ReadonlySet<string> = new Set([
  'no_action_needed',
  'task_complete',
  'task_incomplete',
])
