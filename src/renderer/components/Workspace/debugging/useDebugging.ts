import { useEffect } from 'react'
import { followDebugging } from './debugging'
import { serveGutters } from './gutter'
import { keepBreakpoints } from './keepBreakpoints'
import { followLaunchConfigs } from './launchConfigs'

/** Keeps the debugger's state up to date, even while its view is hidden. */
export function useDebugging(): void {
  useEffect(() => {
    const unsubscribes = [keepBreakpoints(), serveGutters(), followDebugging(), followLaunchConfigs()]
    return () => unsubscribes.forEach((unsubscribe) => unsubscribe())
  }, [])
}
