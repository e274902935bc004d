import { parentPort, workerData } from 'node:worker_threads'
import type { ReplaceOptions } from '../../../shared/hostApi/workspace'
import { splitLines } from '../../../shared/text/splitLines'
import { userPattern } from './searchPattern'

const options = workerData as ReplaceOptions
const { source, flags } = userPattern(options)!
const pattern = new RegExp(source, `${flags}g`)
/** Only a regular expression gives "$1" and its like a meaning; any other text is put in as typed. */
const replacement = options.useRegex ? options.replaceText : options.replaceText.replaceAll('$', '$$$$')

parentPort!.on('message', (text: string) => {
  parentPort!.postMessage(splitLines(text).map(replaceInLine).join(''))
})

/** As the search does, which shows single lines: no match reaches over a line's end. */
function replaceInLine(line: string): string {
  const text = line.replace(/\r?\n$/, '')
  return text.replace(pattern, replacement) + line.slice(text.length)
}
