import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Lesson } from '../../../shared/hostApi/memory'
import { messageOf } from '../../../shared/result'
import { listMemories, type MemoryItem } from '../../services/memoriesClient'
import { showToast } from '../controls/overlays/Toast'

/** What the user has written down for the assistant. */
export function useMemories() {
  const [memories, setMemories] = useState<MemoryItem[]>([])
  const [isLoading, setLoading] = useState(true)
  const latest = useRef(0)
  const read = () => {
    const mine = ++latest.current
    return listMemories()
      .then(({ memories = [] }) => {
        if (mine === latest.current) setMemories(memories) // else they have changed since
      })
      .catch((error: unknown) => showToast(messageOf(error) || '加载记忆失败'))
      .finally(() => setLoading(false))
  }
  const readFirst = useEffectEvent(read)
  useEffect(() => void readFirst(), [])
  const reload = () => {
    setLoading(true)
    void read()
  }
  return {
    memories,
    isLoading,
    reload,
    /** Answers whether it was done. What was wanted is done on the service, and then shown. */
    async change(act: () => Promise<unknown>, done: string, failed: string): Promise<boolean> {
      try {
        await act()
      } catch (error) {
        showToast(messageOf(error) || failed)
        return false
      }
      showToast(done)
      reload()
      return true
    },
  }
}

/** What the agent has concluded after its tasks. */
export function useLessons() {
  const [lessons, setLessons] = useState<Lesson[]>([])
  const [isLoading, setLoading] = useState(true)
  const read = () =>
    hostApi.memory
      .listLessons()
      .then((answer) => answer.success && setLessons(answer.data))
      .catch(() => {}) // those that are known stay
      .finally(() => setLoading(false))
  const readFirst = useEffectEvent(read)
  useEffect(() => void readFirst(), [])
  return {
    lessons,
    isLoading,
    reload: () => {
      setLoading(true)
      void read()
    },
    /** Answers how many went; undefined when that failed. */
    async remove(ids: string[]): Promise<number | undefined> {
      const answer = await hostApi.memory.deleteLessons(ids).catch(() => undefined)
      await read()
      return answer?.success ? answer.data.removed : undefined
    },
  }
}
