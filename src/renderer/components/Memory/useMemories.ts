import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Lesson } from '../../../shared/hostApi/memory'
import { messageOf } from '../../../shared/result'
import { listMemories, type MemoryItem } from '../../services/memoriesClient'
import { currentUserKey } from '../../services/session/currentUserKey'
import { showToast } from '../controls/overlays/Toast'

/** A list that is loaded at first and again on request. The last items stay visible until `read` returns. */
function useListing<Item>(read: () => Promise<Item[] | undefined>) {
  const [items, setItems] = useState<Item[]>([])
  const [isLoading, setLoading] = useState(true)
  const latest = useRef(0)
  const load = () => {
    const requestId = ++latest.current
    return read().then((items) => {
      if (requestId !== latest.current) return // a newer request was started
      if (items) setItems(items)
      setLoading(false)
    })
  }
  const loadFirst = useEffectEvent(load)
  useEffect(() => void loadFirst(), [])
  const reload = () => {
    setLoading(true)
    return load()
  }
  return { items, isLoading, reload }
}

/** The notes that the user has written for the assistant. */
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
    /** Runs a change, shows its result and loads the list again. Returns whether it was successful. */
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

/** What the agent has learnt from its tasks. */
export function useLessons() {
  const listing = useListing<Lesson>(() =>
    hostApi.memory.listLessons(currentUserKey()).then(
      (result) => (result.success ? result.data : undefined),
      () => undefined,
    ),
  )
  const { items: lessons, isLoading, reload } = listing
  return {
    lessons,
    isLoading,
    reload,
    /** Returns the number of deleted lessons; undefined if that failed. */
    async remove(ids: string[]): Promise<number | undefined> {
      const result = await hostApi.memory.deleteLessons(ids).catch(() => undefined)
      await reload()
      return result?.success ? result.data.removed : undefined
    },
  }
}
