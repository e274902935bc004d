import { join, relative } from 'node:path'
import { isFile } from '../../base/files/fileEntry'
import { isNamedInside } from '../../base/files/paths'
import { readText } from '../../workspace/files/readText'
import { isPathAllowed } from '../../workspace/folders/pathRules'
import { focusFileContent } from './focusFileContent'

const windowsPath = /[A-Za-z]:[\\/][^\s"'，。,；;]+/g
const relativePath =
  /(?:[\w-]+\/)*[\w-]+\.(?:vue|tsx?|jsx?|py|java|go|rs|s?css|html|json|md|sql)(?![A-Za-z0-9_])/gi
const bareName = /\b[A-Za-z][\w-]*\.(?:vue|tsx?|jsx?|py|java|go|rs|s?css|html|json)\b/g

const mostFiles = 8
const mostCharacters = 60_000

/** What the files hold that a goal names, so that nobody has to guess it. */
export async function buildGoalFilePreview(
  goal: string,
  workspacePath: string,
  allowedPaths: readonly string[] = [],
): Promise<string> {
  const sections: string[] = []
  let length = 0
  for (const path of filesNamedIn(goal, workspacePath, allowedPaths).slice(0, mostFiles)) {
    const text = await readText(path).catch(() => undefined) // too large, or not for this user
    if (!text || text.undecodable) continue
    const isInside = workspacePath !== '' && isNamedInside(workspacePath, path)
    const label = isInside ? relative(workspacePath, path) : path
    const content = focusFileContent(text.content, goal, path, workspacePath)
    length += content.length
    if (length > mostCharacters && sections.length > 0) break
    sections.push(`### 文件真实内容预览：${label}\n\`\`\`\n${content}\n\`\`\``)
  }
  if (sections.length === 0) return ''
  return `## 任务点名文件的真实内容（改/读这些文件前以此为准，禁止用旧记忆/目录树猜测其当前内容）\n${sections.join('\n')}`
}

function filesNamedIn(goal: string, workspacePath: string, allowedPaths: readonly string[]): string[] {
  const text = workspacePath ? goal.replaceAll(`${workspacePath}/`, '') : goal
  const absolute = text.match(windowsPath) ?? []
  const named = workspacePath ? [...(text.match(relativePath) ?? []), ...(text.match(bareName) ?? [])] : []
  const found = named.flatMap(
    (name) => [join(workspacePath, name), join(workspacePath, 'src', name)].find(isFile) ?? [],
  )
  const files = new Set([...absolute.filter(isFile), ...found])
  return [...files].filter((path) => isPathAllowed(path, workspacePath, allowedPaths))
}
