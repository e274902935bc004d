/** Converts a path to a file URI. Only characters that would end the path or look like an escape are escaped. */
export function fileUriForPath(path: string): string {
  const escaped = path.replace(/[%#?]/g, encodeURIComponent)
  return /^[a-z]:[\\/]/i.test(path) ? `file:///${escaped.replaceAll('\\', '/')}` : `file://${escaped}`
}

/** Converts a file URI to a path. Servers escape URIs differently, so compare paths, not URIs. */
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
