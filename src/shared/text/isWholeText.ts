/** Whether a file that was read as text is nothing but text, of which none was lost. */
export function isWholeText({ content, undecodable }: { content: string; undecodable?: true }): boolean {
  return !undecodable && !content.includes('\0')
}
