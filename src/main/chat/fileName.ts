/** A title as part of a file name, on every system. */
export function asFileName(title: string, longest = 50): string {
  const name = title
    // oxlint-disable-next-line no-control-regex -- file systems refuse them
    .replace(/[\\/:*?"<>|\u0000-\u001f]+/g, '_')
    .slice(0, longest)
    .replace(/^[\s.]+|[\s.\uD800-\uDBFF]+$/g, '')
  return /^(?:con|prn|aux|nul|com\d|lpt\d)$/i.test(name) ? `_${name}` : name || '对话'
}

/** The time as part of a file name. */
export function timeStamp(time = new Date()): string {
  return time.toISOString().replace(/[:.]/g, '-')
}
