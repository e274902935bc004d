import { useEffect, useMemo, useState } from 'react'
import type { ConversationPart } from '../../../../../shared/conversation'
import { isInFolder } from '../../../../../shared/isInFolder'
import { isRecord, parseList } from '../../../../../shared/record'
import { fileExtensionOf, fileNameOf } from '../../../../fileTypes/fileTypes'
import { useArtifactPlaces } from '../../../../stores/artifacts/artifactPlaces'
import type { ChatArtifact } from '../../../../stores/artifacts/artifacts'
import { existingFiles } from './existingFiles'

const WRITE_DELAY_MS = 500
const MAX_ENTRIES = 500
const FILE = 'artifacts.json'

type Entry = Required<Omit<ChatArtifact, 'html'>>

/**
 * Stores a list of the created files in the folder, so that it is also available when the folder is opened elsewhere.
 */
export function useFolderIndex(
  { id = '', workspacePath: folder }: Partial<ConversationPart> = {},
  artifacts: readonly ChatArtifact[],
): void {
  const currentPath = useArtifactPlaces()
  const entries = useMemo(() => {
    const own = artifacts.filter(({ conversationId }) => conversationId === id)
    const placed = own.map(({ path, ...artifact }) => ({ ...artifact, path: path && currentPath(path) }))
    return folder ? placed.flatMap((artifact) => entryOf(artifact, folder) ?? []) : []
  }, [artifacts, currentPath, id, folder])
  useEffect(() => {
    if (!folder || entries.length === 0) return undefined
    // Not essential, because the program has its own list.
    const write = () => writeIndex(folder, id, entries).catch(() => {})
    const timer = setTimeout(write, WRITE_DELAY_MS)
    return () => clearTimeout(timer)
  }, [folder, id, entries])
}

/** Returns the created files that are listed in the folder and still exist. */
export function useListedArtifacts(id: string, folder: string | undefined): Entry[] {
  const [noted, setNoted] = useState<Entry[]>([])
  useEffect(() => {
    let isWanted = true
    const read = async () => {
      const all = folder ? entriesIn(await hostApi.workspace.readNote(folder, FILE), folder) : []
      const own = await existingFiles(all.filter(({ conversationId }) => conversationId === id))
      if (isWanted) setNoted(own)
    }
    read().catch(() => {}) // not essential, because the program has its own list
    return () => void (isWanted = false)
  }, [id, folder])
  return noted
}

async function writeIndex(folder: string, id: string, entries: Entry[]): Promise<void> {
  const before = await hostApi.workspace.readNote(folder, FILE)
  const others = entriesIn(before, folder).filter(({ conversationId }) => conversationId !== id)
  const text = JSON.stringify([...others, ...entries].slice(-MAX_ENTRIES), null, 2)
  if (text !== before) await hostApi.workspace.writeNote(folder, FILE, text)
}

/**
 * Reads the folder's list. Because a folder may come from an untrusted source, only files inside it are accepted, with
 * their real names.
 */
export const entriesIn = (text: string, folder: string): Entry[] =>
  parseList(text)
    .slice(-MAX_ENTRIES)
    .flatMap((value) => entryOf(value, folder) ?? [])

function entryOf(value: unknown, folder: string): Entry | undefined {
  if (!isRecord(value)) return undefined
  const { id, path, size, conversationId } = value
  if (typeof path !== 'string' || typeof id !== 'string' || typeof conversationId !== 'string')
    return undefined
  if (!isInFolder(path, folder) || path.split(/[\\/]/).includes('..')) return undefined
  const name = fileNameOf(path)
  return {
    ...{ id, name, path, conversationId, type: fileExtensionOf(name) },
    size: typeof size === 'number' && size > 0 ? size : 0,
  }
}
