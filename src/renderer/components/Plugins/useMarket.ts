import { useEffect, useEffectEvent, useState } from 'react'
import type { NpmPackageInfo } from '../../../shared/hostApi/plugin'
import { messageOf } from '../../../shared/result'

const PAUSE_MS = 300

type Market =
  | { state: 'idle' }
  | { state: 'searching' }
  | { state: 'found'; results: NpmPackageInfo[] }
  | { state: 'failed'; error: string }

/** What the registry has for the text, once its writer pauses. */
export function useMarket(query: string, registry: string): Market {
  const [market, setMarket] = useState<Market>({ state: 'idle' })
  const search = useEffectEvent(async (text: string): Promise<Market> => {
    const answer = await hostApi.plugin.searchNpm(text, registry)
    return answer.success
      ? { state: 'found', results: answer.results }
      : { state: 'failed', error: answer.error }
  })
  const text = query.trim()
  useEffect(() => {
    let isOvertaken = false
    const begin = async () => {
      if (!text) return setMarket({ state: 'idle' })
      setMarket({ state: 'searching' })
      const found = await search(text).catch((error: unknown) => ({
        state: 'failed' as const,
        error: messageOf(error),
      }))
      if (!isOvertaken) setMarket(found)
    }
    const timer = setTimeout(begin, PAUSE_MS)
    return () => {
      isOvertaken = true
      clearTimeout(timer)
    }
  }, [text])
  return text ? market : { state: 'idle' }
}
