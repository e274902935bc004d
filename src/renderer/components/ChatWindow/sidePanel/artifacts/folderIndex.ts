import { useEffect, useMemo, useState } from 'react'
import type { ConversationPart } from '../../../../../shared/conversation'
import { isInFolder } from '../../../../../shared/isInFolder'
import { isRecord, parseList } from '../../../../../shared/record'
import { fileExtensionOf, fileNameOf } from '../../../../fileTypes/fileTypes'
import { useArtifactPlaces } from '../../../../stores/artifacts/artifactPlaces'
import type { ChatArtifact } from '../../../../stores/artifacts/artifacts'
import { whichAreThere } from './whichAreThere'

const WRITE_DELAY_MS = 500
const MOST_ENTRIES = 500
const FILE = 'artifacts.json'

type Entry = Required<Omit<ChatArtifact, 'html'>>

/** Notes in the folder itself what conversations have made there, for whoever opens both elsewhere. */
export function useFolderIndex(
  { id = '', workspacePath: folder }: Partial<ConversationPart> = {},
  artifacts: readonly ChatArtifact[],
): void {
  const placeNow = useArtifactPlaces()
  const entries = useMemo(() => {
    const own = artifacts.filter(({ conversationId }) => conversationId === id)
    const placed = own.map(({ path, ...artifact }) => ({ ...artifact, path: path && placeNow(path) }))
    return folder ? placed.flatMap((artifact) => entryOf(artifact, folder) ?? []) : []
  }, [artifacts, placeNow, id, folder])
  useEffect(() => {
    if (!folder || entries.length === 0) return undefined
    const write = () => writeIndex(folder, id, entries).catch(() => {}) // the program's own list is there
    const timer = setTimeout(write, WRITE_DELAY_MS)
    return () => clearTimeout(timer)
  }, [folder, id, entries])
}

/** What the folder's notes say that the conversation has made, as far as it is still there. */
export function useNotedArtifacts(id: string, folder: string | undefined): Entry[] {
  const [noted, setNoted] = useState<Entry[]>([])
  useEffect(() => {
    let isWanted = true
    const read = async () => {
      const all = folder ? entriesIn(await readNote(folder), folder) : []
      const own = await whichAreThere(all.filter(({ conversationId }) => conversationId === id))
      if (isWanted) setNoted(own)
    }
    read().catch(() => {}) // the program's own list is there
    return () => void (isWanted = false)
  }, [id, folder])
  return noted
}

const readNote = (folder: string) => hostApi.workspace.readNote(folder, FILE).catch(() => '')

async function writeIndex(folder: string, id: string, entries: Entry[]): Promise<void> {
  const before = await readNote(folder)
  const others = entriesIn(before, folder).filter(({ conversationId }) => conversationId !== id)
  const text = JSON.stringify([...others, ...entries].slice(-MOST_ENTRIES), null, 2)
  if (text !== before) await hostApi.workspace.writeNote(folder, FILE, text)
}

/** The folder may come from anywhere: its notes can name nothing but files that lie in it, and those by their own names. */
export const entriesIn = (text: string, folder: string): Entry[] =>
  parseList(text)
    .slice(-MOST_ENTRIES)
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
