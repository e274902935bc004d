const rules: [RegExp, string][] = [
  // Values of what is called like a secret: in JSON, headers, addresses and command lines.
  [
    /((?:api[-_]?key|access[-_]?key|secret|token(?!s|iz)|passwd|password|authorization|cookie|credential)[\w-]*["']?\s*[:=]\s*)(?:"(?:\\.|[^"\\])*"?|'[^']*'?|(?:bearer|basic)\s+[^\s"',;&)}\]]+|[^\s"',;&)}\]]+)/gi,
    '$1***',
  ],
  [/\b(bearer)\s+[\w.~+/=-]{8,}/gi, '$1 ***'],
  [/\bsk-[\w-]{8,}/g, 'sk-***'],
  [/\beyJ[\w-]{8,}\.[\w-]+\.[\w-]*/g, '***'],
  [/(\w:\/\/[^\s/:@]+:)[^\s/@]+@/g, '$1***@'],
]

/** Keys that the program works with, whatever they look like. */
const knownKeys = new Set<string>()

/** Hides this key in every masked text from now on. One of a few letters would hide ordinary words. */
export function hideKey(key: string): void {
  if (key.length >= 8) knownKeys.add(key)
}

/** Hides just the program's own keys, in a text that must otherwise stay as it is. */
export function maskKeys(text: string): string {
  return [...knownKeys].reduce((masked, key) => masked.replaceAll(key, '***'), text)
}

/** Hides keys, tokens and passwords in a text that leaves the program or lands in a log. */
export function maskSecrets(text: string): string {
  return rules.reduce(
    (masked, [pattern, replacement]) => masked.replace(pattern, replacement),
    maskKeys(text),
  )
}
