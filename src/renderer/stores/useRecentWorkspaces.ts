/*
 * Loads the list from the host on mount and again at each update notice; without a host it stays
 * empty.
 */
import { useEffect, useState } from 'react'
import type { RecentWorkspace } from '../../shared/hostApi/workspace'

/** Returns the recently opened folders, the newest first. */
export function useRecentWorkspaces(): RecentWorkspace[] {
  const [recent, setRecent] = useState<RecentWorkspace[]>([])
  useEffect(() => {
    // A failed request leaves the previous list in place.
    const read = () => void window.hostApi?.workspace.getRecent().then(setRecent, () => {})
    read()
    return window.hostApi?.workspace.onRecentUpdated(read)
  }, [])
  return recent
}
