import type { HostApi } from '../shared/hostApi/hostApi'

declare global {
  interface Window {
    /** Files whose paths were requested. The main process reads them from here, since pages don't learn paths. */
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
