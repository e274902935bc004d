/** What names the object of a call, the most telling first. */
const telling = ['command', 'pattern', 'query', 'url', 'path', 'filePath', 'filename', 'title', 'name']

/** What a tool call is about: a file, a command, an address. Places in the task's folder are named from there. */
export function callObject(args: Record<string, unknown>, folder = ''): string {
  const object = telling.map((name) => args[name]).find((value) => typeof value === 'string' && value)
  const text = String(object ?? '')
  if (folder && text === folder) return folder.split(/[\\/]/).at(-1) ?? ''
  const isInside = folder && text.startsWith(folder) && /[\\/]/.test(text.charAt(folder.length))
  return isInside ? text.slice(folder.length + 1) : text
}
