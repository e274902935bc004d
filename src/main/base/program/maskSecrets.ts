const rules: [RegExp, string][] = [
  // Values of fields with a name like "password": in JSON, headers, addresses and command lines.
  [
    /((?:api[-_]?key|access[-_]?key|secret|token(?!s|iz)|passwd|password|authorization|cookie|credential)[\w-]*["']?\s*[:=]\s*)(?:"(?:\\.|[^"\\])*"?|'[^']*'?|(?:bearer|basic)\s+[^\s"',;&)}\]]+|[^\s"',;&)}\]]+)/gi,
    '$1***',
  ],
  [/\b(bearer)\s+[\w.~+/=-]{8,}/gi, '$1 ***'],
  [/\bsk-[\w-]{8,}/g, 'sk-***'],
  [/\beyJ[\w-]{8,}\.[\w-]+\.[\w-]*/g, '***'],
  [/(\w:\/\/[^\s/:@]+:)[^\s/@]+@/g, '$1***@'],
]

/** Keys that the program uses. They are masked in any format. */
const knownKeys = new Set<string>()

/**
 * Masks this key in all texts from now on. Keys with few characters are ignored, because they could match normal
 * words.
 */
export function hideKey(key: string): void {
  if (key.length >= 8) knownKeys.add(key)
}

/** Masks only the program's own keys, in a text that must otherwise stay unchanged. */
export function maskKeys(text: string): string {
  return [...knownKeys].reduce((masked, key) => masked.replaceAll(key, '***'), text)
}

/** Masks keys, tokens and passwords in a text that is logged or sent to a service. */
export function maskSecrets(text: string): string {
  return rules.reduce(
    (masked, [pattern, replacement]) => masked.replace(pattern, replacement),
    maskKeys(text),
  )
}
