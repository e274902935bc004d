/** The content of a SKILL.md file. */
export interface SkillText {
  name: string
  /** The unique name of the skill. By default the name of its folder. */
  slug: string
  description: string
  version?: string
  /** The text after the front matter. */
  instructions: string
  /** The complete text of the file. */
  raw: string
}

const FRONT_MATTER = /^---[^\S\n]*\n([^]*?)\n---[^\S\n]*\n/

export function parseSkillMd(raw: string, folderName: string): SkillText {
  const [whole = '', lines = ''] = FRONT_MATTER.exec(raw) ?? []
  const fields = readFields(lines)
  const slug = fields.get('slug') || folderName
  return {
    name: fields.get('name')?.replace(/^[[{].*/, '') || slug, // a list or map is no name
    slug,
    description: fields.get('description') ?? '',
    version: fields.get('version') || undefined,
    instructions: whole ? raw.slice(whole.length).trim() : raw,
    raw,
  }
}

/**
 * Parses the front matter. Many skills contain invalid YAML, such as a colon within a description. So each line that
 * begins with a key starts a new value, and all other lines except comments continue the previous value.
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
