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
    let lastRead = 0
    let shownRead = 0
    const reload = async () => {
      const thisRead = ++lastRead
      const content = await readNow(path)
      if (thisRead < shownRead) return // a later read has already finished
      shownRead = thisRead
      setContent(content)
    }
    void reload()
    const stop = onFilesChanged(conversationId, () => void reload())
    return () => {
      shownRead = Infinity
      stop()
    }
  }, [path, conversationId])
  return content
}
