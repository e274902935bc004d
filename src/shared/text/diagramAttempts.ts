const plain: Record<string, string> = {
  '“': '"',
  '”': '"',
  '‘': "'",
  '’': "'",
  '–': '-',
  '—': '--',
  '…': '...',
  '←': '<-',
  '↑': '^',
  '→': '->',
  '↓': 'v',
  '⇐': '<=',
  '⇑': '^',
  '⇒': '=>',
  '⇓': 'v',
  '↵': '\n',
  '↩': '\n',
}

/**
 * Cleans the source of a diagram that can't be rendered, by removing invalid characters and tags that models often
 * write.
 */
export function normalizeDiagramSource(source: string): string {
  const text = source
    .replace(/<br\s*\/?>/gi, '\n')
    .replace(/<\/?[a-z][^<>]*>/gi, '')
    .replace(new RegExp(`[${Object.keys(plain).join('')}]`, 'g'), (mark) => plain[mark]!)
  return withoutStrayBrackets(text)
}

const pairs: Record<string, string> = { ')': '(', ']': '[', '}': '{' }

function withoutStrayBrackets(text: string): string {
  const open: string[] = []
  return text.replace(/[()[\]{}"]/g, (mark) => {
    const last = open.at(-1)
    if (mark === '"') return last && last !== '(' ? ' ' : mark
    if (!(mark in pairs)) open.push(mark)
    else if (pairs[mark] === last) open.pop()
    else if (mark === ')' && last) return '］'
    return mark
  })
}

/** Patterns for labels that contain brackets. Such labels must be quoted. */
const labels = [
  /(?<=[\p{L}\p{N}_]\[)(?!["[(/\\])([^\]"\n]*[(){}][^\]"\n]*)(?=\])/gu,
  /(?<=[\p{L}\p{N}_]\{)(?!["{])([^}"\n]*[()[\]][^}"\n]*)(?=\})/gu,
  /(?<=[\p{L}\p{N}_]\()(?!["([])([^()"\n]*\([^()"\n]*\)[^()"\n]*)(?=\))/gu,
  /(?<=\|)([^|"\n]*[()[\]{}][^|"\n]*)(?=\|)/gu,
]

export const quoteDiagramLabels = (source: string): string =>
  labels.reduce((text, label) => text.replace(label, '"$1"'), source)

/**
 * Yields variants of a diagram's source to try in turn: the original, then with quoted labels, cleaned, and with other
 * line styles.
 */
export function* diagramAttempts(source: string): Generator<string> {
  yield source
  const quoted = quoteDiagramLabels(source)
  if (quoted !== source) yield quoted
  const clean = normalizeDiagramSource(source)
  yield clean
  for (const curve of ['linear', 'basis']) yield `%%{init: {'flowchart': {'curve': '${curve}'}}}%%\n${clean}`
}
