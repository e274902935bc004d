import { basename } from 'node:path'
import { checkOfficeFile, isOfficeFile } from '../../../tools/documents/quality/checkOfficeFile'
import { summarizeIssues } from '../../../tools/documents/quality/findings'

const maxFiles = 5

/** Describes errors in office files that a command has written, because a script may create invalid ones. */
export async function describeOfficeErrors(changed: string[]): Promise<string> {
  const files = changed.filter(isOfficeFile).slice(0, maxFiles)
  const verdicts = await Promise.all(
    files.map(async (path) => {
      const issues = await checkOfficeFile({ path }).catch(() => []) // the file was deleted
      return summarizeIssues(issues).map((verdict) => `\n\n${basename(path)}：${verdict}`)
    }),
  )
  return verdicts.flat().join('')
}
