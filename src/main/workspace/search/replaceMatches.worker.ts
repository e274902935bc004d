import { workerData } from 'node:worker_threads'
import type { ReplaceOptions } from '../../../shared/hostApi/workspace'
import { splitLines } from '../../../shared/text/splitLines'
import { answerRequests } from '../../base/processes/RequestWorker'
import { userPattern } from './searchPattern'

const options = workerData as ReplaceOptions
const { source, flags } = userPattern(options)!
const pattern = new RegExp(source, `${flags}g`)
/** Sequences such as "$1" have a meaning only with a regular expression; otherwise the text is inserted as typed. */
const replacement = options.useRegex ? options.replaceText : options.replaceText.replaceAll('$', '$$$$')

answerRequests((text: string) => splitLines(text).map(replaceInLine).join(''))

/** Replaces within one line, because the search also matches single lines. */
function replaceInLine(line: string): string {
  const text = line.replace(/\r?\n$/, '')
  return text.replace(pattern, replacement) + line.slice(text.length)
}
