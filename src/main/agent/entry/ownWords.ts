/** Whole lines of errors, stacks, logs and terminals. */
const pastedLines = [
  /^\s*at .+:\d+/,
  /^\s*(?:file:\/\/)?(?:[A-Za-z]:)?[\\/]\S+[:(]\d+/,
  /^\s*File ".+", line \d+/,
  /^\s*\[?(?:\d{4}[-/]\d\d[-/]\d\d[T ,]|[A-Z][a-z]{2} +\d+ )?\d\d:\d\d:\d\d/,
  /^\s*(?:[$#%>❯➜]|\S+@\S+.*?[$#%]) /,
  /permission denied|no such file|not permitted|read-only file|权限不够|没有那个文件|complete log of this run/i,
]

/** Where in a line the words of a program begin. */
const programsWords = new RegExp(
  [
    String.raw`npm (?:ERR!|error|WARN)`,
    String.raw`\b[\w.]*(?:Error|Exception|Warning)\b(?: \[\w+\])?:`,
    String.raw`\b(?:error|fatal|panic|warning)(?: \w+\d+|\[\w+\])?:`,
    String.raw`\b(?:ERROR|WARN|WARNING|INFO|DEBUG|FATAL)\b`,
    String.raw`\b(?:ENOENT|EACCES|EPERM|EEXIST|ENOTDIR|EISDIR|EROFS|ENOSPC|EBUSY|EADDRINUSE|ECONN[A-Z]+)\b`,
    String.raw`\bError (?:at|in)\b`,
    String.raw`(?:报错|错误|异常|日志|警告|提示|输出)(?:信息|内容|如下)*\s*[:：]`,
  ].join('|'),
)

const beginsSentence = /[\u4e00-\u9fff]|^\s*(?:please|now|then|and|but|i|my|the|fix|put|write|save|use|in)\b/i

/** What the user has written in a text, without what was pasted into it from an error, a stack or a log. */
export function ownWords(text: string): string {
  const lines = text.replace(/```[^]*?(?:```|$)/g, '\n').split('\n')
  let isPasted = false
  const own = lines.map((line) => {
    const start = pastedLines.some((sign) => sign.test(line)) ? 0 : line.search(programsWords)
    // What a program says often goes on for some lines.
    const goesOn = isPasted && line.trim() !== '' && !beginsSentence.test(line)
    isPasted = start >= 0 || goesOn
    if (goesOn) return ''
    return start < 0 ? line : line.slice(0, start)
  })
  return own.join('\n')
}
