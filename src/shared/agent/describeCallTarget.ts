/** The arguments that can describe a call, the most specific first. */
const descriptiveArgs = [
  'command',
  'pattern',
  'query',
  'url',
  'path',
  'filePath',
  'filename',
  'title',
  'name',
  'slug',
]

/**
 * Returns what a tool call is about: a file, a command, an address, or a search text and its folder. Paths in the
 * task's folder are shown relative to it.
 */
export function describeCallTarget(args: Record<string, unknown>, folder = ''): string {
  const textOf = (name: string) => (typeof args[name] === 'string' ? args[name] : '')
  const name = descriptiveArgs.find(textOf) ?? ''
  const text = textOf(name)
  if (name !== 'pattern' && name !== 'query') return placeFrom(folder, text)
  const place = textOf('path')
  return place && place !== folder ? `"${text}" in ${placeFrom(folder, place)}` : text
}

function placeFrom(folder: string, text: string): string {
  if (folder && text === folder) return folder.split(/[\\/]/).at(-1) ?? ''
  const isInside = folder && text.startsWith(folder) && /[\\/]/.test(text.charAt(folder.length))
  return isInside ? text.slice(folder.length + 1) : text
}
