import { basename, resolve } from 'node:path'

const fileWithLine =
  /([\w.\\/-]*\b[\w-]+\.(?:vue|tsx?|jsx?|py|java|go|rs|s?css|html|json)):(\d{1,5})(?::\d{1,5})?/gi

const linesAround = 120
const longestWhole = { lines: 800, characters: 24_000 }
const beginning = 6000

/** The part of a file that a goal is about: around the line that it names, else the beginning of a long file. */
export function focusFileContent(content: string, goal: string, path: string, workspacePath: string): string {
  const lines = content.split('\n')
  const line = lineNamedIn(goal, path, workspacePath)
  if (line !== undefined && line >= 1 && line <= lines.length) {
    const start = Math.max(0, line - 1 - linesAround)
    const end = Math.min(lines.length, line + linesAround)
    return [
      ...(start > 0 ? [`…(前 ${start} 行省略)…`] : []),
      ...lines.slice(start, end),
      ...(end < lines.length ? [`…(后 ${lines.length - end} 行省略)…`] : []),
    ].join('\n')
  }
  const isShort = lines.length <= longestWhole.lines && content.length <= longestWhole.characters
  return isShort || content.length <= beginning ? content : `${content.slice(0, beginning)}\n…(已截断)`
}

/** Of two files with the same name the goal may mean either: a path that leads to this one counts more. */
function lineNamedIn(goal: string, path: string, workspacePath: string): number | undefined {
  const places = [...goal.matchAll(fileWithLine)].map(([, named = '', line]) => ({
    named: named.replaceAll('\\', '/'),
    line: Number(line),
  }))
  const place =
    places.find(({ named }) => workspacePath !== '' && resolve(workspacePath, named) === path) ??
    places.find(({ named }) => named.split('/').at(-1) === basename(path))
  return place?.line
}
