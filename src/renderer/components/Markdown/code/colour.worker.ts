import { createHighlighterCore, type GrammarState } from '@shikijs/core'
import { createJavaScriptRawEngine } from '@shikijs/engine-javascript/raw'
import githubLight from '@shikijs/themes/github-light'
import oneDarkPro from '@shikijs/themes/one-dark-pro'
import { answerWith } from '../workerCalls'
import type { ColourQuestion, Run } from './useColours'
import { languages } from './languages'

const MOST_BLOCKS = 200

const highlighter = createHighlighterCore({
  themes: [githubLight, oneDarkPro],
  langs: [],
  engine: createJavaScriptRawEngine(),
})

/** How each part of a block ended: the next may begin within a comment. */
const endsOfParts = new Map<string, (GrammarState | undefined)[]>()

answerWith(async ({ text, language, isLight, block, part }: ColourQuestion): Promise<Run[]> => {
  const load = languages[language]
  if (!load) return []
  const { codeToTokensBase, getLoadedLanguages, loadLanguage, getLastGrammarState } = await highlighter
  const grammar = (await load()).default
  const name = grammar.at(-1)!.name
  if (!getLoadedLanguages().includes(name)) await loadLanguage(...grammar)
  const key = `${block} ${language} ${isLight}`
  const ends = endsOfParts.get(key) ?? []
  const options = {
    lang: name,
    theme: isLight ? 'github-light' : 'one-dark-pro',
    grammarState: ends[part - 1],
  }
  const lines = codeToTokensBase(text, options)
  ends[part] = getLastGrammarState(lines)
  endsOfParts.delete(key)
  endsOfParts.set(key, ends)
  if (endsOfParts.size > MOST_BLOCKS) endsOfParts.delete(endsOfParts.keys().next().value!)
  return lines.flatMap((line, at) => [
    ...(at > 0 ? [{ text: '\n' }] : []),
    ...line.map(({ content, color, fontStyle = 0 }) => ({
      text: content,
      color,
      isItalic: (fontStyle & 1) > 0,
    })),
  ])
})
