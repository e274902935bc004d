/**
 * Counts the matches of each pattern for keys, tokens and passwords, and reports the pattern's
 * name and the count without the matched text.
 */
const patterns: [RegExp, string][] = [
  [/["'`]\s*sk-(?!x{3})[\w-]{20,}\s*["'`]/g, '疑似硬编码 API Key（sk- 开头）'],
  [/\b(?:AKIA|ASIA|LTAI)[A-Z0-9]{16}\b/g, '疑似硬编码云服务 Access Key'],
  [
    /(?:secret_?key|api_?key|access_?key|client_?secret|private_?key)["']?\s*[:=]\s*["'`][\w./+-]{24,}["'`]/gi,
    '疑似硬编码密钥（secretKey/apiKey 等）',
  ],
  [/(?:password|passwd|pwd)["']?\s*[:=]\s*["'`](?![\w-]*passw)[\w!@#$%^&*.+-]{6,}["'`]/gi, '疑似硬编码密码'],
  [/\beyJ[\w-]{10,}\.[\w-]{10,}\.[\w-]{10,}\b/g, '疑似硬编码 JWT Token'],
]

/** Describes texts in a source file that look like real keys or passwords. */
export function findSecrets(text: string): string[] {
  return patterns.flatMap(([pattern, name]) => {
    // With the g flag, match returns all occurrences, or null if there are none.
    const count = text.match(pattern)?.length ?? 0
    return count > 0 ? [`${name}（${count} 处）`] : []
  })
}
