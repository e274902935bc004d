import { useEffect, useEffectEvent, useState } from 'react'
import { onFilesChanged } from './onFilesChanged'

/**
 * Reads something from disk, and again whenever the conversation's tasks have changed files. The old content remains
 * until the new one is available.
 */
export function useOnDisk<Content>(
  path: string,
  conversationId: string,
  read: (path: string) => Promise<Content>,
): Content | undefined {
  const [content, setContent] = useState<Content>()
  const readNow = useEffectEvent(read)
  useEffect(() => {
    let looks = 0
    let shown = 0
    const look = async () => {
      const at = ++looks
      const read = await readNow(path)
      if (at < shown) return // a later read has already finished
      shown = at
      setContent(read)
    }
    void look()
    const stop = onFilesChanged(conversationId, () => void look())
    return () => {
      shown = Infinity
      stop()
    }
  }, [path, conversationId])
  return content
}
