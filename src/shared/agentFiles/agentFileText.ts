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

/** What of a file is YAML where that is asked for, in the lines where it stands. */
export function yamlPartOf(path: string, text: string): string {
  const { frontmatter } = /\.vesk$/i.test(path) ? parseVeskFile(text) : { frontmatter: null }
  return frontmatter === null ? text : `---\n${frontmatter}\n`
}
