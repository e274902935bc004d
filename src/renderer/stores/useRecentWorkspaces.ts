import { useEffect, useState } from 'react'
import type { RecentWorkspace } from '../../shared/hostApi/workspace'

/** The folders that were opened last, newest first. */
export function useRecentWorkspaces(): RecentWorkspace[] {
  const [recent, setRecent] = useState<RecentWorkspace[]>([])
  useEffect(() => {
    const read = () => void window.hostApi?.workspace.getRecent().then(setRecent, () => {})
    read()
    return window.hostApi?.workspace.onRecentUpdated(read)
  }, [])
  return recent
}
