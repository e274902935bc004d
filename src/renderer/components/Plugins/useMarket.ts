/*
 * Searches the registry for the typed text and returns the progress as a single state. Each change
 * of text or registry stops the waiting timer and makes a running request outdated, so an old
 * answer can't replace a newer one.
 */
import { useEffect, useState } from 'react'
import type { NpmPackageInfo } from '../../../shared/hostApi/plugin'
import { failure } from '../../../shared/result'

const PAUSE_MS = 300

type Market =
  | { state: 'idle' }
  | { state: 'searching' }
  | { state: 'found'; results: NpmPackageInfo[] }
  | { state: 'failed'; error: string }

/** Searches the registry after a pause in typing. */
export function useMarket(query: string, registry: string): Market {
  const [market, setMarket] = useState<Market>({ state: 'idle' })
  // Trimmed before it is compared, so a blank after "draw" doesn't start another search.
  const text = query.trim()
  useEffect(() => {
    let isOvertaken = false
    const begin = async () => {
      if (!text) return setMarket({ state: 'idle' })
      setMarket({ state: 'searching' })
      const result = await hostApi.plugin.searchNpm(text, registry).catch(failure)
      // Clearing the timer can't stop a request that was already sent, so its late answer is
      // dropped here.
      if (isOvertaken) return
      if (result.success) setMarket({ state: 'found', results: result.results })
      else setMarket({ state: 'failed', error: result.error })
    }
    const timer = setTimeout(begin, PAUSE_MS)
    return () => {
      isOvertaken = true
      clearTimeout(timer)
    }
  }, [text, registry])
  // Hides old results as soon as the field is cleared, without waiting for the pause.
  return text ? market : { state: 'idle' }
}
