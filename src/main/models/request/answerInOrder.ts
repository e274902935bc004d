import type { JsonRecord } from '../../../shared/record'
import type { AnswerPart } from './types'

interface Answer {
  parts?: AnswerPart[]
  text: string
  /** The calls in the format of the service. */
  calls: JsonRecord[]
  /** Converts a text to the format of the service. */
  toBlock: (text: string) => JsonRecord
}

/** Returns the blocks of an answer with its signed thinking in place. */
export function answerInOrder({ parts = [], text, calls, toBlock }: Answer): JsonRecord[] {
  const length = parts.reduce((sum, part) => sum + ('text' in part ? part.text : 0), 0)
  const isUnchanged = length === text.length && parts.filter((part) => 'call' in part).length === calls.length
  const blocks: JsonRecord[] = []
  let [at, called] = [0, 0]
  const addText = (end?: number) => {
    const piece = text.slice(at, end)
    if (piece.trim()) blocks.push(toBlock(piece))
    at += piece.length
  }
  for (const part of parts) {
    if ('signed' in part) blocks.push(part.signed)
    else if (!isUnchanged)
      break // thinking is only valid after the same texts and calls
    else if ('text' in part) addText(at + part.text)
    else blocks.push(calls[called++]!)
  }
  addText()
  return [...blocks, ...calls.slice(called)]
}
