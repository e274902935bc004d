const strict = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true })

/** The text of a file; `undecodable` when it is not UTF-8, and saving this text would destroy it. */
export function decodeText(bytes: Uint8Array): { content: string; undecodable?: true } {
  try {
    return { content: strict.decode(bytes) }
  } catch {
    return { content: new TextDecoder().decode(bytes), undecodable: true }
  }
}
