import { resolve } from 'node:path'
import { entryAt } from '../../../base/files/fileEntry'
import { commandLine, type ShellCommand } from '../reading/ShellCommand'
import { discardsWork, gitCall } from './gitDiscards'
import { operands } from './writeTargets'

const codeRunner = /^(?:node|deno|bun|python[\d.]*|ruby|perl|php|[gm]?awk|osascript)$/
const codeDeletes = new RegExp(
  [
    '\\b(?:rm|rmdir|unlink|rmtree|emptyDir)(?:Sync|_rf?)?\\s*\\(|\\bremove(?:dirs|Sync)\\s*\\(|\\bunlink\\s+(?:glob\\b|["\'<$@])',
    '\\bos\\.remove\\s*\\(|\\bFileUtils\\.(?:rm|remove)|\\brm[\'",\\s]+-[a-z]*r',
  ].join('|'),
)

/** Whether a program's text deletes files, in any of the usual languages. */
function deletesFiles(code: string): boolean {
  return codeDeletes.test(code)
}

const losses: [shape: RegExp, reason: string][] = [
  [/^(?:mkfs|dd .*\bof=|wipefs)/, '命令会覆盖磁盘或文件的全部内容，需人工确认'],
  [/^rsync .*--del/, 'rsync 会删除目标目录中多出的文件，需人工确认'],
  [
    /^(?:docker|podman|docker-compose) (?:.* )?(?:prune|volume (?:rm|remove)|down .*(?:-v\b|--volumes))/,
    '命令会删除容器中保存的数据，需人工确认',
  ],
]

/** Ways to lose work that name no targets. */
export function otherLossOf(call: ShellCommand): string | undefined {
  const line = commandLine(call)
  if (call.name === 'git') {
    const words = gitCall(call)
    if (/^push\b.* (?:-\w*f|--force|--delete|--mirror|\+|:)/.test(words))
      return 'git 命令会覆盖或删除远端的提交，需人工确认'
    const keepsFiles = /^(?:revert|restore --staged|rm .*--cached)\b/.test(words)
    return (discardsWork(words) && !keepsFiles) || restoresFiles(call, words)
      ? 'git 命令会丢弃尚未提交的修改，需人工确认'
      : undefined
  }
  const loss = losses.find(([shape]) => shape.test(line))
  if (loss) return loss[1]
  return codeRunner.test(call.name) && deletesFiles([line, call.input, call.script].join('\n'))
    ? '代码会删除文件，需人工确认'
    : undefined
}

/** `git checkout src` does the same as `git checkout -- src`. */
function restoresFiles(call: ShellCommand, words: string): boolean {
  if (!/^checkout\b(?!.* -[bB]\b)/.test(words)) return false
  const paths = operands(call).slice(1)
  return paths.some(({ text }) => call.folders.some((folder) => entryAt(resolve(folder, text))))
}
