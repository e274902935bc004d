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

/** Hides keys, tokens and passwords in a text that leaves the program or lands in a log. */
export function maskSecrets(text: string): string {
  return rules.reduce((masked, [pattern, replacement]) => masked.replace(pattern, replacement), text)
}
