/** Tools that write a whole file, or remove it. */
const FILE_CREATE_TOOLS: ReadonlySet<string> = new Set([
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
const FILE_REPLACE_TOOLS: ReadonlySet<string> = new Set([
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

/** With these a model ends its work; they are always offered. */
export const CLOSING_TOOLS: ReadonlySet<string> = new Set([
  'no_action_needed',
  'task_complete',
  'task_incomplete',
])
