const segments = (path: string) => path.replace(/[\\/]+/g, '/').replace(/\/$/, '')

/** Whether a path lies in a folder, or is that folder. A neighbour whose name begins alike doesn't. */
export function isInFolder(path: string, folder = ''): boolean {
  return folder !== '' && `${segments(path)}/`.startsWith(`${segments(folder)}/`)
}
