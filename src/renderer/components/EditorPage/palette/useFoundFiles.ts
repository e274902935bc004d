import { useEffect, useRef, useState } from 'react'
import type { FoundFiles } from '../../../../shared/hostApi/workspace'
import { areHiddenShown } from '../folder/hiddenFiles'
import { useFolder } from '../folder/useFolder'

const RETRY_MS = 200

type Files = FoundFiles['files']

/** Finds files in the open folder by name. The last results stay until the next ones arrive. */
export function useFoundFiles(query: string, isWanted: boolean) {
  const folder = useFolder(({ folder }) => folder?.path)
  const [files, setFiles] = useState<Files>()
  const latest = useRef<Promise<Files>>(undefined)
  useEffect(() => {
    if (!folder || !isWanted) return
    let isNewest = true
    const find = async (): Promise<Files> => {
      const { files, isReading } = await hostApi.workspace.findFiles(folder, query, areHiddenShown())
      if (!isNewest) return files
      setFiles(files)
      if (!isReading) return files
      const later = new Promise((resolve) => setTimeout(resolve, RETRY_MS)).then(() =>
        isNewest ? ask() : files,
      )
      return files.length > 0 ? files : later
    }
    const ask = () => (latest.current = find())
    void ask()
    return () => void (isNewest = false)
  }, [folder, query, isWanted])
  return {
    /** Undefined until the first results have arrived. */
    files,
    /** Resolves with the results for the current query, as soon as there are any or the folder has been read. */
    newest: async () => (await latest.current) ?? [],
  }
}
