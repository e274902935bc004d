import type { TokenizerExtension, Tokens } from 'marked'

/** Refers to a source of the answer by its index in the list of sources. */
export interface Citation {
  type: 'citation'
  raw: string
  index: number
  label: string
}

export const citationMark: TokenizerExtension = {
  name: 'citation',
  level: 'inline',
  tokenizer(text, before): Citation | undefined {
    const [raw, number, kind, given] =
      /^\[(?:([1-9]\d{0,2})\](?![(:])|(citation|reference):(\d{1,4})\])/.exec(text) ?? []
    if (raw && kind) {
      const index = Number(given)
      return { type: 'citation', raw, index, label: `[${kind === 'citation' ? index : index + 1}]` }
    }
    const isPlaceInList = /[\w"'=`]$/.test(before.at(-1)?.raw ?? '')
    if (!raw || !number || isPlaceInList || this.lexer.tokens.links[number]) return undefined
    return { type: 'citation', raw, index: Number(number) - 1, label: raw }
  },
}

/** Removes the marks of blocked sources, together with the spaces around them. */
export const blockedSource: TokenizerExtension = {
  name: 'blocked',
  level: 'inline',
  tokenizer(text, before): Tokens.Text | undefined {
    const raw = /^\[blocked\]\s*/.exec(text)?.[0]
    if (!raw) return undefined
    const last = before.at(-1)
    if (last?.type === 'text') last.text = (last as Tokens.Text).text.trimEnd()
    return { type: 'text', raw, text: '' }
  },
}
