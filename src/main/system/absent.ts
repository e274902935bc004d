/** Whether an error says that there is no such file or folder. */
export function isAbsent(error: unknown): boolean {
  const { code } = (error ?? {}) as NodeJS.ErrnoException
  return code === 'ENOENT' || code === 'ENOTDIR'
}

/** For `.catch(…)`: what isn't there answers undefined, any other failure stands. */
export function ignoreAbsent(error: unknown): undefined {
  if (!isAbsent(error)) throw error
}
