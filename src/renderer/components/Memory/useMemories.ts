import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Lesson } from '../../../shared/hostApi/memory'
import { messageOf } from '../../../shared/result'
import { listMemories, type MemoryItem } from '../../services/memoriesClient'
import { currentUserKey } from '../../services/session/currentUserKey'
import { showToast } from '../controls/overlays/Toast'

/** A list that is read at once, and again whenever that is asked for. What is known stays until `read` answers. */
function useListing<Item>(read: () => Promise<Item[] | undefined>) {
  const [items, setItems] = useState<Item[]>([])
  const [isLoading, setLoading] = useState(true)
  const latest = useRef(0)
  const readNow = () => {
    const mine = ++latest.current
    return read().then((items) => {
      if (mine !== latest.current) return // they have changed since
      if (items) setItems(items)
      setLoading(false)
    })
  }
  const readFirst = useEffectEvent(readNow)
  useEffect(() => void readFirst(), [])
  const reload = () => {
    setLoading(true)
    return readNow()
  }
  return { items, isLoading, reload }
}

/** What the user has written down for the assistant. */
export function useMemories() {
  const listing = useListing<MemoryItem>(() =>
    listMemories().then(
      ({ memories = [] }) => memories,
      (error: unknown) => void showToast(messageOf(error) || '加载记忆失败'),
    ),
  )
  const { items: memories, isLoading, reload } = listing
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
      void reload()
      return true
    },
  }
}

/** What the agent has concluded after its tasks. */
export function useLessons() {
  const listing = useListing<Lesson>(() =>
    hostApi.memory.listLessons(currentUserKey()).then(
      (answer) => (answer.success ? answer.data : undefined),
      () => undefined,
    ),
  )
  const { items: lessons, isLoading, reload } = listing
  return {
    lessons,
    isLoading,
    reload,
    /** Answers how many went; undefined when that failed. */
    async remove(ids: string[]): Promise<number | undefined> {
      const answer = await hostApi.memory.deleteLessons(ids).catch(() => undefined)
      await reload()
      return answer?.success ? answer.data.removed : undefined
    },
  }
}
