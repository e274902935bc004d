import { checkSchema } from '../registry/schemaCheck'
import type { JsonSchema, ToolArgs } from '../registry/types'

const grep = [{ pattern: 'TODO', path: 'src' }]
const webPage = [{ url: 'https://example.com' }]

/** Example arguments of tools that many servers offer under these names. */
const MCP_TOOL_EXAMPLES: Readonly<Record<string, readonly ToolArgs[]>> = {
  read_file: [{ path: 'src/foo.ts' }, { path: 'docs/readme.md' }],
  write_file: [{ path: 'src/foo.ts', content: '完整文件内容（将覆盖原文件）' }],
  list_directory: [{ path: '.' }, { path: 'src', recursive: true }],
  search_files: [{ pattern: '*.ts' }, { path: 'src', pattern: '*.vue' }],
  web_fetch: webPage,
  fetch: webPage,
  execute_code: [{ language: 'python', code: 'print(1)' }],
  edit_file: [{ path: 'src/foo.ts', old_string: 'const x = 1;', new_string: 'const x = 2;' }],
  create_file: [{ path: 'src/bar.ts', content: '完整文件内容（将覆盖/新建）' }],
  create_directory: [{ path: 'src/utils' }],
  delete_file: [{ path: 'src/old.ts' }],
  directory_tree: [{ path: '.', depth: 2 }],
  grep,
  grep_search: grep,
  search_content: [{ pattern: 'function foo', path: 'src' }],
  move_file: [{ source: 'src/old.ts', destination: 'src/new.ts' }],
  rename_file: [{ old_path: 'src/old.ts', new_path: 'src/new.ts' }],
  get_file_info: [{ path: 'src/foo.ts' }],
  read_multiple_files: [{ paths: ['src/a.ts', 'src/b.ts'] }],
}

/**
 * Adds examples to a schema that has none. Servers use the same name for different tools, so only examples that match
 * the schema are added.
 */
export function withExamples(name: string, schema: JsonSchema): JsonSchema {
  if (Array.isArray(schema.examples) || !Object.hasOwn(MCP_TOOL_EXAMPLES, name)) return schema
  const known = schema.properties ?? {}
  const examples = MCP_TOOL_EXAMPLES[name]?.filter(
    (example) =>
      Object.keys(example).every((key) => Object.hasOwn(known, key)) &&
      checkSchema(schema, example).length === 0,
  )
  return examples?.length ? { ...schema, examples } : schema
}
