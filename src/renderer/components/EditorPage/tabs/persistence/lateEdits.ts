/** Replaces `length` characters at position `at` with a text. */
export interface Edit {
  at: number
  length: number
  text: string
}

/** The latest edits of a tab. `count` is the number of all its edits. */
export interface Edits {
  count: number
  latest: Edit[]
  /** The file's version when the first of the latest edits was made. */
  fileVersion?: string
}

/** A stored text, and the number of edits that it includes. */
export interface StoredText {
  text: string
  count: number
}

/**
 * Returns a stored text with the edits that were made after it was stored. If edits between the two are
 * missing, they were made to the saved text instead. Returns undefined if neither text is known.
 */
export function withLateEdits(
  kept: StoredText | undefined,
  edits: Edits | undefined,
  savedText: string | undefined,
): string | undefined {
  if (!edits) return kept?.text
  const { count, latest } = edits
  const missing = kept ? Math.max(0, count - kept.count) : Infinity
  if (kept && missing <= latest.length) return edited(kept.text, latest.slice(latest.length - missing))
  return savedText === undefined ? kept?.text : edited(savedText, latest)
}

const edited = (text: string, edits: Edit[]): string =>
  edits.reduce((text, { at, length, text: put }) => text.slice(0, at) + put + text.slice(at + length), text)
