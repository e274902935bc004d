/**
 * The two parts of an agent file (.vesk): settings between two lines of dashes, and the agent's instructions below
 * them.
 */
interface AgentFileText {
  /** The settings as written; null when the file has no front matter. */
  frontmatter: string | null
  /** The instructions; the whole text when the file has no front matter. */
  body: string
}

export function parseVeskFile(text: string): AgentFileText {
  const plain = text.replace(/^\uFEFF/, '')
  const [, frontmatter, body = ''] = /^---\r?\n([^]*?)\r?\n---\r?\n?([^]*)$/.exec(plain) ?? []
  return frontmatter === undefined
    ? { frontmatter: null, body: plain }
    : { frontmatter, body: body.replace(/^\r?\n/, '') }
}

/** Returns an agent file's settings as YAML on their original lines, or undefined without front matter. */
export function settingsOf(text: string): string | undefined {
  const { frontmatter } = parseVeskFile(text)
  return frontmatter === null ? undefined : `---\n${frontmatter}\n`
}

/**
 * Returns the part of a file that is YAML, on its original lines: only the front matter of an agent file, else all of
 * it.
 */
export const yamlPartOf = (path: string, text: string): string =>
  (/\.vesk$/i.test(path) ? settingsOf(text) : undefined) ?? text
