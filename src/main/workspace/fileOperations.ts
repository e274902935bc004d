/*
 * Forwards the `file` calls of the bridge to one `RecentFiles`; a rejected save resolves to the
 * value of `failure` instead.
 */
import { failure } from '../../shared/result'
import type { Bridge } from '../bridge/bridge'
import type { RecentFiles } from './recentFiles'

export function registerFileOperations(bridge: Bridge, files: RecentFiles): void {
  bridge.handle('file', {
    open: () => files.open(),
    save: (path, content) => files.save(path, content).then(() => ({ success: true as const }), failure),
    saveAs: (content, name) => files.saveAs(content, name),
  })
}
