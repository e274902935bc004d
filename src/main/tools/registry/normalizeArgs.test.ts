/*
 * Checks how arguments are fitted to a schema, with one row for each rule: a title, the schema,
 * the arguments and the expected result. Many rows expect the arguments back unchanged, because an
 * ambiguous name or value must not be guessed. Each result is also converted a second time.
 */
import { expect, test } from 'vitest'
import { normalizeArgs } from './normalizeArgs'
import type { JsonSchema } from './types'

/**
 * `required` is empty by default, which makes the properties optional, so a null given for them is
 * dropped.
 */
const object = (properties: Record<string, JsonSchema>, required: string[] = []): JsonSchema => ({
  type: 'object',
  properties,
  required,
})
const text = { type: 'string' }
/**
 * Only `command` is required, so the same schema shows both outcomes for null: `timeout: null`
 * disappears, `command: null` stays.
 */
const shell = object({ command: text, timeout: { type: 'number' }, killTree: { type: 'boolean' } }, [
  'command',
])
const write = object({ path: text, content: text }, ['path', 'content'])
const replace = object({ filePath: text, oldString: text, newString: text })
/**
 * The only name for a file here is `filename`, which must not take over the value of `path`. The
 * nested `text` shows that renaming also works inside list items.
 */
const office = object({ filename: text, sections: { type: 'array', items: object({ type: text, text }) } })

test.each<[string, JsonSchema, unknown, unknown]>([
  [
    'the folder of a command by another name',
    object({ command: text, cwd: text }),
    { command: 'rm -rf x', workdir: 'web' },
    { command: 'rm -rf x', cwd: 'web' },
  ],
  ['a command by its short name', shell, { cmd: 'rm -rf x' }, { command: 'rm -rf x' }],
  [
    'both names: the listed one counts',
    shell,
    { command: 'ls', cmd: 'rm x' },
    { command: 'ls', cmd: 'rm x' },
  ],
  [
    'other spellings of a path',
    replace,
    { file_path: 'a', old_str: 'b', new_string: 'c' },
    { filePath: 'a', oldString: 'b', newString: 'c' },
  ],
  ['two unlisted names of one group', write, { file: 'a', dir: 'b' }, { file: 'a', dir: 'b' }],
  ['a path is no bare file name', office, { path: '/tmp/a.docx' }, { path: '/tmp/a.docx' }],
  [
    'a schema with two of the group',
    object({ path: text, directory: text }),
    { folder: 'x' },
    { folder: 'x' },
  ],
  ['inside lists', office, { sections: [{ content: 'x' }] }, { sections: [{ text: 'x' }] }],
  [
    'numbers and truth values as text',
    shell,
    { timeout: ' 30 ', killTree: 'TRUE' },
    { timeout: 30, killTree: true },
  ],
  ['text that only begins like a number', shell, { timeout: '30s' }, { timeout: '30s' }],
  ['an object where text is wanted', write, { content: { a: 1 } }, { content: '{\n  "a": 1\n}' }],
  ['JSON text where a list is wanted', office, { sections: '[{"type":"x"}]' }, { sections: [{ type: 'x' }] }],
  ['null for an optional property', shell, { command: 'ls', timeout: null }, { command: 'ls' }],
  ['null for a required property', shell, { command: null }, { command: null }],
  [
    'enum in another letter case',
    object({ method: { type: 'string', enum: ['GET'] } }),
    { method: 'get' },
    { method: 'GET' },
  ],
  ['keys that objects inherit', write, { constructor: 'x' }, { constructor: 'x' }],
])('%s', (_, schema, args, expected) => {
  const once = normalizeArgs(schema, args)
  expect(once).toEqual(expected)
  // The registry converts arguments that a caller may have converted before, so a second pass must
  // change nothing.
  expect(normalizeArgs(schema, once)).toEqual(once)
})
