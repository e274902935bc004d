import { useEffect, useState } from 'react'
import { pathFromFileUri } from '../../../../shared/language/fileUri'
import { documents } from '../../LanguageClient/documents'
import type { Place } from '../tabs/places'

/** A request begins after a pause in typing of this length. */
const REST_MS = 150

export interface FoundSymbol {
  name: string
  /** A number of the language server protocol. */
  kind: number
  path: string
  place: Place
  /** What the symbol is part of, such as a class. */
  container?: string
}

const servers = () => new Set([...documents.values()].flatMap(({ sessionId }) => sessionId ?? []))

/** Whether a language server runs, which is the case once a file of its language is open. */
export const hasServers = (): boolean => servers().size > 0

/** Finds symbols of the open folder by name, with all running language servers. */
export function useFoundSymbols(query: string, isWanted: boolean) {
  const [state, setState] = useState<{ query?: string; found: FoundSymbol[] }>({ found: [] })
  useEffect(() => {
    if (!isWanted || !query) return
    let isNewest = true
    const timer = setTimeout(async () => {
      const replies = await Promise.all([...servers()].map((sessionId) => findSymbols(sessionId, query)))
      if (isNewest) setState({ query, found: replies.flat() })
    }, REST_MS)
    return () => {
      isNewest = false
      clearTimeout(timer)
    }
  }, [query, isWanted])
  return { found: query ? state.found : [], isSearching: state.query !== query }
}

async function findSymbols(sessionId: string, query: string): Promise<FoundSymbol[]> {
  const symbols = await hostApi.editor.getWorkspaceSymbols({ sessionId, query }).catch(() => [])
  return symbols.map(({ name, kind, location, containerName }) => {
    const { line, character } = 'range' in location ? location.range.start : { line: 0, character: 0 }
    return {
      name,
      kind,
      path: pathFromFileUri(location.uri),
      place: { line: line + 1, column: character + 1 },
      container: containerName,
    }
  })
}
