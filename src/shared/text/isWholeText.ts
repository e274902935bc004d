/** Returns whether a file was decoded completely and contains no binary data. */
export function isWholeText({ content, undecodable }: { content: string; undecodable?: true }): boolean {
  return !undecodable && !content.includes('\0')
}
