import { createHash } from 'node:crypto'

/** Names a text as a file holds it: whoever has read it learns by this whether it is still the same. */
export const textVersion = (text: string): string => createHash('sha1').update(text).digest('base64url')
