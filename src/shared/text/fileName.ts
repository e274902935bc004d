// oxlint-disable-next-line no-control-regex -- file systems refuse them
const forbidden = /[\\/:*?"<>|\u0000-\u001f]/g
/** Chinese characters take three bytes, and file systems allow 255 for a name. */
const longestName = 80

export function replaceForbidden(text: string): string {
  return text.replace(forbidden, '_')
}

/** A text as a file name without ending, good on every system; empty when the text gives none. */
export function toFileName(text: string, longest = longestName): string {
  const name = replaceForbidden(text)
    .slice(0, longest)
    .replace(/^[\s.]+|[\s.\uD800-\uDBFF]+$/g, '')
  return /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\.|$)/i.test(name) ? `_${name}` : name
}
