import { useEffect } from 'react'
import { followDebugging } from './debugging'
import { serveGutters } from './gutter'
import { keepBreakpoints } from './keepBreakpoints'
import { followLaunchConfigs } from './launchConfigs'

/** Breakpoints, sessions and what can be started, also while their view is hidden. */
export function useDebugging(): void {
  useEffect(() => {
    const ends = [keepBreakpoints(), serveGutters(), followDebugging(), followLaunchConfigs()]
    return () => ends.forEach((end) => end())
  }, [])
}
