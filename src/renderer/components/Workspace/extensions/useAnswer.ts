import { useEffect, useEffectEvent, useState } from 'react'

/** Asks anew for each other question; undefined until the answer is there. */
export function useAnswer<Answer>(question: string, ask: () => Promise<Answer>): Answer | undefined {
  const [last, setLast] = useState<{ question: string; answer: Answer }>()
  const begin = useEffectEvent(ask)
  useEffect(() => {
    let isOvertaken = false
    void begin().then((answer) => isOvertaken || setLast({ question, answer }))
    return () => {
      isOvertaken = true
    }
  }, [question])
  return last?.question === question ? last.answer : undefined
}
