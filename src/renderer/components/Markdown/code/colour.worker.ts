/*
 * Colours code in a worker. A request loads the grammar of its language if necessary, has Shiki
 * tokenize one part for the light and dark themes, and gets back runs of text with a colour. The
 * parts of a block should be requested in order, because each starts from the grammar state that
 * the one before has left.
 */
import { createHighlighterCore, type GrammarState } from '@shikijs/core'
import { createJavaScriptRawEngine } from '@shikijs/engine-javascript/raw'
import githubLight from '@shikijs/themes/github-light-default'
import oneDarkPro from '@shikijs/themes/one-dark-pro'
import { keepLatest } from '../../../../shared/keepLatest'
import { handleWorkerRequests } from '../workerCalls'
import type { ColourRequest, Run } from './useColours'
import { languages } from './languages'

const MAX_BLOCKS = 200

const highlighter = createHighlighterCore({
  themes: [githubLight, oneDarkPro],
  langs: [],
  engine: createJavaScriptRawEngine(),
})
const colours = {
  themes: { light: 'github-light-default', dark: 'one-dark-pro' },
  defaultColor: 'light-dark()' as const,
}

/**
 * The grammar state at the end of each part, since the next part may start inside a comment. The latest
 * requested block is the last.
 */
const endsOfParts = new Map<string, (GrammarState | undefined)[]>()

handleWorkerRequests(async ({ text, language, block, part }: ColourRequest): Promise<Run[]> => {
  const load = languages[language]
  // An empty answer tells useColours to keep what it shows.
  if (!load) return []
  const { codeToTokens, getLoadedLanguages, loadLanguage } = await highlighter
  const grammar = (await load()).default
  // Shiki lists the grammars that a language embeds first and the language itself last.
  const lang = grammar.at(-1)!.name
  if (!getLoadedLanguages().includes(lang)) await loadLanguage(...grammar)

  // The language is in the key because a state is only valid for the grammar that made it.
  const key = `${block} ${language}`
  const ends = endsOfParts.get(key) ?? []
  // Part 0 looks up index -1, finds undefined and starts afresh.
  const { tokens, grammarState } = codeToTokens(text, { ...colours, lang, grammarState: ends[part - 1] })
  ends[part] = grammarState
  keepLatest(endsOfParts, key, ends, MAX_BLOCKS)
  return joined(
    tokens.flatMap((line, at) => [
      ...(at > 0 ? [{ text: '\n' }] : []),
      ...line.map(({ content, htmlStyle }) => ({ text: content, color: htmlStyle?.color })),
    ]),
  )
})

/** Joins adjacent runs of the same colour. Whitespace takes any colour. */
function joined(runs: Run[]): Run[] {
  const all: Run[] = []
  for (const run of runs) {
    const last = all.at(-1)
    // A red "a", a space and a red "b" become one red run "a b", which saves elements on the page.
    if (last && (last.color === run.color || !run.text.trim())) last.text += run.text
    else all.push(run)
  }
  return all
}
