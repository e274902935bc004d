import type { HostApi } from '../shared/hostApi/hostApi'

declare global {
  interface Window {
    /** Those that the program is asked about: only it learns from the browser where they lie. */
    __quorvelFiles?: Map<number, File>
  }
}

let nextId = 1

export async function pathOfFile(file: File, { desktop }: HostApi): Promise<string | null> {
  const files = (window.__quorvelFiles ??= new Map())
  const id = nextId++
  files.set(id, file)
  try {
    return await desktop.pathOfFile(id)
  } finally {
    files.delete(id)
  }
}
