import { useEffect } from 'react'
import { listenToDebugger } from './debugging'
import { showBreakpointsInGutters } from './gutter'
import { persistBreakpoints } from './persistBreakpoints'
import { watchLaunchConfigs } from './launchConfigs'

/** Keeps the debugger's state up to date, even while its view is hidden. */
export function useDebugging(): void {
  useEffect(() => {
    const unsubscribes = [
      persistBreakpoints(),
      showBreakpointsInGutters(),
      listenToDebugger(),
      watchLaunchConfigs(),
    ]
    return () => unsubscribes.forEach((unsubscribe) => unsubscribe())
  }, [])
}
