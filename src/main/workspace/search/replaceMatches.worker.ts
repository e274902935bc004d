import { parentPort, workerData } from 'node:worker_threads'
import type { ReplaceOptions } from '../../../shared/hostApi/workspace'
import { userPattern } from './searchPattern'

const options = workerData as ReplaceOptions
const pattern = userPattern(options)!
/** Only a regular expression gives "$1" and its like a meaning; any other text is put in as typed. */
const replacement = options.useRegex ? options.replaceText : options.replaceText.replaceAll('$', '$$$$')

parentPort!.on('message', (text: string) => parentPort!.postMessage(text.replace(pattern, replacement)))
