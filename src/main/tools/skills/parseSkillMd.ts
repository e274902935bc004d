/** What a SKILL.md says of its skill. */
export interface SkillText {
  name: string
  /** What the skill is known by; its folder's name unless the file says another. */
  slug: string
  description: string
  version?: string
  /** The text without what stands above it. */
  instructions: string
  /** The whole file. */
  raw: string
}

const FRONT_MATTER = /^---[^\S\n]*\n([^]*?)\n---[^\S\n]*\n/

export function parseSkillMd(raw: string, folderName: string): SkillText {
  const [whole = '', lines = ''] = FRONT_MATTER.exec(raw) ?? []
  const fields = readFields(lines)
  const slug = fields.get('slug') || folderName
  return {
    name: fields.get('name') || slug,
    slug,
    description: fields.get('description') ?? '',
    version: fields.get('version') || undefined,
    instructions: whole ? raw.slice(whole.length).trim() : raw,
    raw,
  }
}

/**
 * Skills are written by hand, and many are no valid YAML: a colon within a description is common. So a line that
 * begins with a key starts a new value, and every other one but a comment goes on with the last.
 */
function readFields(text: string): Map<string, string> {
  const fields = new Map<string, string>()
  let last: string | undefined
  for (const line of text.split('\n')) {
    if (line.startsWith('#')) continue
    const [, key, value = ''] = /^([\w-]+):\s*(.*?)\s*$/.exec(line) ?? []
    last = key ?? last
    if (key) fields.set(key, /^[|>][+-]?$/.test(value) ? '' : value)
    else if (last) fields.set(last, `${fields.get(last)} ${line.trim()}`.trim())
  }
  for (const [key, value] of fields) fields.set(key, value.replace(/^(["'])([^]*)["']$/, '$2'))
  return fields
}
