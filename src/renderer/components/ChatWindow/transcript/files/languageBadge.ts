/** One colour for each language, mixed with the text's own colour, so that it can be read in every theme. */
const colours = {
  '#3178c6': 'ts tsx mts cts',
  '#d4b106': 'js jsx mjs cjs',
  '#3fb27f': 'vue',
  '#ff5a1f': 'svelte',
  '#8b5cf6': 'css scss less',
  '#e8663d': 'html hbs ejs',
  '#c2902b': 'json yaml yml xml svg',
  '#519aba': 'md mdx',
  '#4b8bbe': 'py',
  '#cc4a42': 'rb',
  '#22a7c9': 'go',
  '#c77b52': 'rs rust',
  '#d9822b': 'java kt',
  '#f0603c': 'swift',
  '#6f8fd8': 'c cpp h hpp',
  '#c65b9c': 'sql',
  '#5fa04e': 'sh bash zsh',
  '#4a7fd6': 'docx doc',
  '#2f9e62': 'xlsx xls csv',
  '#d9613a': 'pptx ppt',
  '#dc4b4b': 'pdf',
}
const grey = '#8b949e'

const LANG_BADGE_COLORS: Record<string, string> = Object.fromEntries(
  Object.entries(colours).flatMap(([colour, types]) => types.split(' ').map((type) => [type, colour])),
)

/** A file's kind in a few capitals, and its colour. */
export function languageBadge(path: string): { text: string; colour: string } {
  const name = fileNameOf(path)
  const [, type = ''] = /\.([^.]*)$/.exec(name) ?? []
  const [special] = /^(?:dockerfile|makefile)/.exec(name.toLowerCase()) ?? []
  const text = special ? (special === 'makefile' ? 'MK' : 'DOCK') : type.slice(0, 4).toUpperCase() || 'FILE'
  return { text, colour: LANG_BADGE_COLORS[type.toLowerCase()] ?? grey }
}

export const fileNameOf = (path: string): string => path.split(/[\\/]/).at(-1) || path
