import { useEffect, useState } from 'react'
import type { ConnectionProblem, FoundService, ModelChoice } from '../../../shared/hostApi/models'
import { failure } from '../../../shared/result'

const PAUSE_MS = 400

type Finding = { success: true; data: FoundService } | ConnectionProblem

/**
 * Returns which service responds at an address with this key; undefined until that is known. The request is
 * sent after a pause in typing.
 */
export function useFoundService(
  place: Pick<ModelChoice, 'baseUrl' | 'apiKey'> | undefined,
): Finding | undefined {
  const [found, setFound] = useState<{ question: string; finding: Finding }>()
  const question = place && JSON.stringify(place)
  useEffect(() => {
    if (!question) return
    let isWanted = true
    const timer = setTimeout(async () => {
      const finding = await hostApi.models.findService(JSON.parse(question) as ModelChoice).catch(failure)
      if (isWanted) setFound({ question, finding })
    }, PAUSE_MS)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [question])
  return found?.question === question ? found?.finding : undefined
}
