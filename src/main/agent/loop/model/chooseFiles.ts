import { basename } from 'node:path'
import { estimateTokens } from '../../../../shared/models/estimateTokens'

export interface ReadFile {
  path: string
  content: string
}

/** By what a file is judged when not all can be kept. */
export interface Interests {
  changedPaths: string[]
  /** The goal and the plan. */
  wanted: string
}

export interface KeptFile extends ReadFile {
  isWhole: boolean
}

const mostContents = 90_000
const longestFile = 200_000

/** The files that stay before the model: changed ones first, then those that the goal names, then the latest. */
export function chooseFiles(files: ReadFile[], interests: Interests, room: number): KeptFile[] {
  const ranked = files
    .filter(({ content }) => content.trim() !== '')
    .map((file, at) => ({ file, score: at + scoreOf(file, interests) }))
    .toSorted((a, b) => b.score - a.score)
  const kept: KeptFile[] = []
  let length = 0
  let tokens = 0
  for (const { file } of ranked) {
    length += file.content.length
    tokens += estimateTokens(file.content)
    if (kept.length > 0 && (length > mostContents || tokens > room)) break
    kept.push(kept.length > 0 ? { ...file, isWhole: true } : withoutExcess(file, room / tokens))
  }
  return kept
}

function withoutExcess(file: ReadFile, share: number): KeptFile {
  const { length } = file.content
  const longest = Math.floor(Math.min(longestFile, length * Math.min(share, 1)))
  return { ...file, content: file.content.slice(0, longest), isWhole: longest === length }
}

function scoreOf(file: ReadFile, interests: Interests): number {
  if (isChanged(file, interests)) return 1_000_000
  return isNamed(file, interests.wanted) ? 100_000 : 0
}

export function isChanged({ path }: ReadFile, { changedPaths }: Interests): boolean {
  return changedPaths.some((changed) => changed.toLowerCase() === path.toLowerCase())
}

/** By its full name. */
export function isNamed({ path }: ReadFile, wanted: string): boolean {
  return wanted.toLowerCase().includes(basename(path).toLowerCase())
}
