/** Tools that read files, whole or by pages: our own, and those of servers by their usual names. */
export const READ_TOOL_NAMES: ReadonlySet<string> = new Set([
  'file-read',
  'read-text-file',
  'read_text_file',
  'read-file',
  'read_multiple_files',
])
