import { SKIPPED_BY_TOOLS } from '../folders/skippedFolders'
import type { LineMatch } from './LinePattern'
import { includedIn, type SearchScope } from './searchScope'

const MAX_SHOWN = 200

interface Audience {
  /** Returns a function that says which entries of a folder are skipped. */
  skippedIn: (folder: string, scope: SearchScope) => (name: string, isFolder: boolean) => boolean
  /** Whether exclude patterns apply to folders too. */
  excludesFolders: boolean
  /** Larger files are not searched. */
  maxFileBytes: number
  /** Whether lines are shown without their indentation. */
  trims: boolean
}

/** How searches by the agent's tools and by the user differ. */
export const audiences = {
  tools: {
    skippedIn: () => (name, isFolder) => isFolder && SKIPPED_BY_TOOLS.has(name),
    excludesFolders: true,
    maxFileBytes: 1_000_000,
    trims: false,
  },
  user: {
    skippedIn: (folder, scope) => {
      const isReached = includedIn(folder, scope)
      return (name) => !isReached(name)
    },
    excludesFolders: false,
    maxFileBytes: 512_000,
    trims: true,
  },
} satisfies Record<string, Audience>

export type AudienceName = keyof typeof audiences

/** Returns the range of a line to show for a hit. A long line is cut around the match. */
export function excerptOf({ text, at }: LineMatch, { trims }: Audience): [start: number, end: number] {
  const indent = trims ? Math.min(at, text.search(/\S|$/)) : 0
  const start = text.length - indent > MAX_SHOWN && at - indent > MAX_SHOWN - 50 ? at - 50 : indent
  return [start, start + text.slice(start, start + MAX_SHOWN).trimEnd().length]
}
