/*
 * Fits arguments to a JSON schema in one recursive pass. A value is first converted to the type
 * and enum of its own schema, and only then are its items or members visited, so a list sent as
 * JSON text is converted inside, too. Members also get the names that the schema lists. Whatever
 * has no clear meaning is returned as it came, which leaves the complaint to a later validation.
 */
import { isRecord } from '../../../shared/record'
import type { JsonSchema } from './types'

/** Argument names that models confuse with each other. */
const ALIAS_GROUPS = [
  [
    'path',
    'filePath',
    'file_path',
    'file',
    'filename',
    'targetFile',
    'target_directory',
    'targetDirectory',
    'directory',
    'dir',
    'folder',
  ],
  ['content', 'text', 'contents', 'file_text', 'file_content'],
  ['oldString', 'old_string', 'old_str', 'oldText', 'old_text'],
  ['newString', 'new_string', 'new_str', 'newText', 'new_text'],
  ['pattern', 'query'],
  ['command', 'cmd'],
  ['cwd', 'workdir', 'work_dir', 'workingDirectory', 'working_directory'],
  ['timeout', 'timeout_ms', 'timeoutMs'],
  ['patch', 'diff'],
  ['line', 'lineNumber'],
]
/**
 * Has to match the whole trimmed text, because `Number` alone would turn an empty text into 0.
 * "30s" doesn't match and stays text.
 */
const NUMBER = /^[+-]?(\d+(\.\d*)?|\.\d+)(e[+-]?\d+)?$/i

/**
 * Converts a value to the types and names of its schema, as long as its meaning is clear. Converting twice has no
 * further effect.
 */
export function normalizeArgs(schema: JsonSchema, value: unknown): unknown {
  const converted = convert(schema, value)
  if (Array.isArray(converted))
    return isRecord(schema.items) ? converted.map((item) => normalizeArgs(schema.items!, item)) : converted
  if (isRecord(converted) && isRecord(schema.properties))
    return normalizeMembers(schema, schema.properties, converted)
  return converted
}

function normalizeMembers(
  schema: JsonSchema,
  properties: Record<string, JsonSchema>,
  value: Record<string, unknown>,
): Record<string, unknown> {
  const members: [string, unknown][] = []
  for (const [key, member] of Object.entries(value)) {
    // Looks at all members, not just this key, so that an alias can't overwrite a sibling: with
    // both `command` and `cmd` given, `cmd` keeps its name.
    const name = nameInSchema(key, properties, value)
    const property = Object.hasOwn(properties, name) ? properties[name] : undefined
    // Unknown members are kept without conversion. A null is left out only where the property is
    // optional, so that a required one isn't silently lost.
    if (!property) members.push([name, member])
    else if (member !== null || !isOptional(name, schema, property))
      members.push([name, normalizeArgs(property, member)])
  }
  return Object.fromEntries(members)
}

/** Returns the name in the schema that an unknown key stands for. If that is ambiguous, returns the key itself. */
function nameInSchema(key: string, properties: Record<string, JsonSchema>, value: object): string {
  // `hasOwn` matters here: a key such as `constructor` would otherwise be found on the prototype.
  if (Object.hasOwn(properties, key)) return key
  const group = ALIAS_GROUPS.find((names) => names.includes(key))
  if (!group || group.some((name) => name !== key && Object.hasOwn(value, name))) return key
  // Exactly one name of the group may be listed. With `path` and `directory` both in the schema,
  // `folder` could mean either and stays `folder`.
  const listed = group.filter((name) => Object.hasOwn(properties, name))
  // In the document tools, `filename` is a name without a folder, so it can't replace a path.
  return listed.length === 1 && listed[0] !== 'filename' ? listed[0]! : key
}

/**
 * A property with several types or none may accept null as a value, so it doesn't count as
 * optional here, and neither does one whose enum contains null.
 */
function isOptional(name: string, schema: JsonSchema, property: JsonSchema): boolean {
  return (
    !schema.required?.includes(name) &&
    typeof property.type === 'string' &&
    property.type !== 'null' &&
    !property.enum?.includes(null)
  )
}

function convert(schema: JsonSchema, value: unknown): unknown {
  const converted = convertType(schema.type, value)
  if (typeof converted !== 'string' || !Array.isArray(schema.enum) || schema.enum.includes(converted))
    return converted
  // An exact entry has already been returned, so this only finds entries that differ in letter
  // case or outer spaces: " get" becomes "GET".
  const wanted = converted.trim().toLowerCase()
  const match = schema.enum.find((entry) => typeof entry === 'string' && entry.toLowerCase() === wanted)
  return match ?? converted
}

function convertType(type: JsonSchema['type'], value: unknown): unknown {
  switch (type) {
    case 'number':
    case 'integer':
      // Integers aren't rounded: "2.5" becomes 2.5.
      return typeof value === 'string' && NUMBER.test(value.trim()) ? Number(value) : value
    case 'boolean': {
      const word = typeof value === 'string' ? value.trim().toLowerCase() : ''
      return word === 'true' ? true : word === 'false' ? false : value
    }
    case 'string':
      if (typeof value === 'number' || typeof value === 'boolean') return String(value)
      // Lists are written as JSON text as well; null stays null.
      return typeof value === 'object' && value !== null ? JSON.stringify(value, null, 2) : value
    case 'array':
    case 'object':
      return typeof value === 'string' ? (parseAs(type, value) ?? value) : value
    // Also reached when `type` is a list of types, since the right one would be unclear.
    default:
      return value
  }
}

function parseAs(type: 'array' | 'object', text: string): unknown {
  try {
    const parsed: unknown = JSON.parse(text)
    // Valid JSON of the wrong kind is refused, too: "5" stays text where a list is wanted.
    return (type === 'array' ? Array.isArray(parsed) : isRecord(parsed)) ? parsed : undefined
  } catch {
    return undefined
  }
}
