const segments = (path: string) => path.replace(/[\\/]+/g, '/').replace(/\/$/, '')

/** Returns whether a path is a folder or lies inside it. A sibling such as "/proj2" isn't in "/proj". */
export function isInFolder(path: string, folder = ''): boolean {
  return folder !== '' && `${segments(path)}/`.startsWith(`${segments(folder)}/`)
}
