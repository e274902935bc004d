import { useEffect, useEffectEvent, useState } from 'react'

/**
 * Returns the result of an asynchronous request; undefined
 * until it has arrived. A new `question` sends a new request.
 */
export function useAsyncResult<Answer>(question: string, ask: () => Promise<Answer>): Answer | undefined {
  const [last, setLast] = useState<{ question: string; answer: Answer }>()
  const begin = useEffectEvent(ask)
  useEffect(() => {
    let isOvertaken = false
    void begin().then((result) => isOvertaken || setLast({ question, answer: result }))
    return () => {
      isOvertaken = true
    }
  }, [question])
  return last?.question === question ? last.answer : undefined
}
