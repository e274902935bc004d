import { relative, resolve, sep } from 'node:path'
import { isFile } from '../../../base/files/fileEntry'
import { isNamedInside } from '../../../base/files/paths'
import { readTextOf } from '../../../tools/commands/projectFiles'
import { newFailures } from './knownFailures'

const namedPath = /(?:[A-Za-z]:)?[\w.@/\\-]+\.[a-z]{1,4}\b/g

/**
 * Returns the files that contain the failed tests, relative to the project's folder. Empty if they aren't known for all
 * of them.
 */
export function failedTestFiles(output: string, folder: string): string[] {
  const named = new Set(output.match(namedPath)?.map((path) => resolve(folder, path)))
  const files = [...named].filter((path) => isNamedInside(folder, path) && isFile(path))
  const texts = new Map(files.map((path) => [path, readTextOf(path)]))
  const places = newFailures(output, '').map(({ name }) => {
    const title = name
      .replace(/\[.*\]$/, '')
      .split(/ [>›] |::/)
      .at(-1)!
    return files.filter((path) => texts.get(path)!.includes(title))
  })
  if (places.some((found) => found.length === 0)) return []
  return [...new Set(places.flat())].map((path) => relative(folder, path).split(sep).join('/'))
}
