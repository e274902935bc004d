import { createHash } from 'node:crypto'

/** Returns a hash of a text, by which a caller can tell whether the file has changed since it was read. */
export const textVersion = (text: string): string => createHash('sha1').update(text).digest('base64url')
