// oxlint-disable-next-line no-control-regex -- file systems refuse them
const forbidden = /[\\/:*?"<>|\u0000-\u001f]/g
/**
 * The default limit in characters. It leaves room for Chinese characters, which take three of the 255 bytes that file
 * systems allow for a name.
 */
const MAX_LENGTH = 80

export function replaceForbidden(text: string): string {
  return text.replace(forbidden, '_')
}

/** Converts a text to a file name without extension that is valid on every system. May return an empty text. */
export function toFileName(text: string, longest = MAX_LENGTH): string {
  const name = replaceForbidden(text)
    .slice(0, longest)
    .replace(/^[\s.]+|[\s.\uD800-\uDBFF]+$/g, '')
  return /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i.test(name) ? `_${name}` : name
}
