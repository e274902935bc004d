import { useEffect, useEffectEvent, useState } from 'react'
import { onFilesChanged } from './onFilesChanged'

/** What lies at a path, read anew when the conversation's tasks have changed files. Until then the last stays. */
export function useOnDisk<Content>(
  path: string,
  conversationId: string,
  read: (path: string) => Promise<Content>,
): Content | undefined {
  const [content, setContent] = useState<Content>()
  const readNow = useEffectEvent(read)
  useEffect(() => {
    let isWanted = true
    const look = () => void readNow(path).then((read) => isWanted && setContent(read))
    look()
    const stop = onFilesChanged(conversationId, look)
    return () => {
      isWanted = false
      stop()
    }
  }, [path, conversationId])
  return content
}
