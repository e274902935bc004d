import { SKIPPED_BY_TOOLS } from '../folders/skippedFolders'
import type { LineMatch } from './LinePattern'
import { reachedIn, type UserReach } from './userReach'

const MAX_SHOWN = 200

interface Audience {
  /** Which entries of a folder it passes by. */
  skippedIn: (folder: string, reach: UserReach) => (name: string, isFolder: boolean) => boolean
  /** Whether the patterns that exclude files exclude folders too. */
  excludesFolders: boolean
  /** Bigger files are not looked into. */
  maxFileBytes: number
  /** Whether lines are shown without their indentation. */
  trims: boolean
}

/** For whom a search is. What the agent's tools and the user's search differ in stands here. */
export const audiences = {
  tools: {
    skippedIn: () => (name, isFolder) => isFolder && SKIPPED_BY_TOOLS.has(name),
    excludesFolders: true,
    maxFileBytes: 1_000_000,
    trims: false,
  },
  user: {
    skippedIn: (folder, reach) => {
      const isReached = reachedIn(folder, reach)
      return (name) => !isReached(name)
    },
    excludesFolders: false,
    maxFileBytes: 512_000,
    trims: true,
  },
} satisfies Record<string, Audience>

export type AudienceName = keyof typeof audiences

/** The part of a line that is shown of a hit, from a place to another. A long line is cut so that the match is seen. */
export function excerptOf({ text, at }: LineMatch, { trims }: Audience): [start: number, end: number] {
  const indent = trims ? Math.min(at, text.search(/\S|$/)) : 0
  const start = text.length - indent > MAX_SHOWN && at - indent > MAX_SHOWN - 50 ? at - 50 : indent
  return [start, start + text.slice(start, start + MAX_SHOWN).trimEnd().length]
}
