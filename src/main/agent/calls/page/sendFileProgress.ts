import { basename, extname } from 'node:path'
import type { FileProgress } from '../../../../shared/agent/events'
import type { StreamingManager } from '../../task/stream/StreamingManager'

/** Sends the page the files that a call is writing or has written. */
export function sendFileProgress(
  stream: StreamingManager,
  paths: string[],
  status: FileProgress['status'],
): void {
  if (paths.length === 0) return
  const files = paths.map((path) => ({
    name: basename(path),
    type: extname(path).slice(1).toLowerCase() || 'file',
    status,
    ...(status === 'done' && { path }),
  }))
  stream.emitFileProgress(files)
}
