/*
 * Searches conversations while the user types, waiting for a pause of 200 ms before each request.
 */
import { useEffect, useState } from 'react'
import type { FoundConversation } from '../../../shared/hostApi/conversations'
import { searchConversations } from '../../stores/conversations/conversationStore'

const TYPING_MS = 200

export type Search = ReturnType<typeof useSearch>

/** Finds conversations by what was said in them, as it is typed. */
export function useSearch() {
  const [text, setText] = useState('')
  /** None until the first have come. */
  const [found, setFound] = useState<FoundConversation[] | 'failed'>()
  const words = text.trim()
  useEffect(() => {
    if (!words) return undefined
    // Clearing the timer can't stop a search already sent, so this flag drops an answer that
    // arrives after the words have changed.
    let isWanted = true
    const tell = (answer: typeof found) => isWanted && setFound(answer)
    const timer = setTimeout(
      () => void searchConversations(words).then(tell, () => tell('failed')),
      TYPING_MS,
    )
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [words])
  const type = (next: string) => {
    setText(next)
    // The effect does nothing for blank text, so old results are cleared here.
    if (!next.trim()) setFound(undefined)
  }
  return { text, found, isOpen: words !== '', type }
}
