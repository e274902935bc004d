/** An agent file (.vesk) holds settings between two lines of dashes, and below them the agent's instructions. */
interface AgentFileText {
  /** The settings as they are written; null where no two lines of dashes enclose any. */
  frontmatter: string | null
  /** Then all of the text. */
  body: string
}

export function parseVeskFile(text: string): AgentFileText {
  const plain = text.replace(/^\uFEFF/, '')
  const [, frontmatter, body = ''] = /^---\r?\n([^]*?)\r?\n---\r?\n?([^]*)$/.exec(plain) ?? []
  return frontmatter === undefined
    ? { frontmatter: null, body: plain }
    : { frontmatter, body: body.replace(/^\r?\n/, '') }
}

/** An agent file's settings as YAML, in the lines where they stand; undefined where it has none. */
export function settingsOf(text: string): string | undefined {
  const { frontmatter } = parseVeskFile(text)
  return frontmatter === null ? undefined : `---\n${frontmatter}\n`
}

/** What of a file is YAML where that is asked for, in the lines where it stands. */
export const yamlPartOf = (path: string, text: string): string =>
  (/\.vesk$/i.test(path) ? settingsOf(text) : undefined) ?? text
