import { isShown, SKIPPED_BY_TOOLS } from '../folders/skippedFolders'
import type { LineMatch } from './LinePattern'

const MAX_SHOWN = 200

interface Audience {
  isSkipped: (name: string, isFolder: boolean) => boolean
  /** Whether the patterns that exclude files exclude folders too. */
  excludesFolders: boolean
  /** Bigger files are not looked into. */
  maxFileBytes: number
  /** The part of a line that is shown of a hit. */
  excerpt: (match: LineMatch) => string
}

/** For whom a search is. What the agent's tools and the user's search differ in stands here. */
export const audiences = {
  tools: {
    isSkipped: (name, isFolder) => isFolder && SKIPPED_BY_TOOLS.has(name),
    excludesFolders: true,
    maxFileBytes: 1_000_000,
    excerpt: aroundMatch,
  },
  user: {
    isSkipped: (name) => !isShown(name),
    excludesFolders: false,
    maxFileBytes: 512_000,
    excerpt: ({ text }) => text.trim().slice(0, MAX_SHOWN),
  },
} satisfies Record<string, Audience>

export type AudienceName = keyof typeof audiences

/** A long line is cut so that the match is seen. */
function aroundMatch({ text, at }: LineMatch): string {
  const start = text.length > MAX_SHOWN && at > MAX_SHOWN - 50 ? at - 50 : 0
  return text.slice(start, start + MAX_SHOWN).trimEnd()
}
