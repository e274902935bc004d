/** In place of so many letters at a place comes another text. */
export interface Edit {
  at: number
  length: number
  text: string
}

/** The latest edits of a tab, of so many that it has had. */
export interface Edits {
  count: number
  latest: Edit[]
  /** Which text the file had when the first of the latest was made. */
  fileVersion?: string
}

/** A text, and how many of its tab's edits it has. */
export interface KeptText {
  text: string
  count: number
}

/**
 * A text with the edits that came after it was kept. Those that begin later than it ends were made to the saved text;
 * undefined when neither is known.
 */
export function withLateEdits(
  kept: KeptText | undefined,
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
