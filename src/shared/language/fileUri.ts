/** Blanks and letters of any language stay as they are; what would end the path or read as an escape doesn't. */
export function fileUriForPath(path: string): string {
  const escaped = path.replace(/[%#?]/g, encodeURIComponent)
  return /^[a-z]:[\\/]/i.test(path) ? `file:///${escaped.replaceAll('\\', '/')}` : `file://${escaped}`
}

/** Servers escape as they like: only paths can be compared. */
export function pathFromFileUri(uri: string): string {
  const path = decoded(uri.replace(/^file:\/\//, ''))
  const onDrive = /^\/([a-z]):(\/.*)?$/is.exec(path)
  return onDrive ? `${onDrive[1]!.toUpperCase()}:${(onDrive[2] ?? '/').replaceAll('/', '\\')}` : path
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}
