/*
 * Offers completions for the settings block of vesk files and registers them with Monaco, along
 * with the hover texts, when the module is imported. A request takes the line up to the cursor,
 * tells from its shape whether a list item, a value or a key is being typed, and turns the
 * matching offers into suggestions that replace just the typed word. Inserting a key triggers the
 * next request, so its values can follow without another keystroke.
 */
import { AGENT_PROVIDERS, agentFileSchema } from '../../../../shared/agentFiles/agentFileSchema'
import { parseVeskFile } from '../../../../shared/agentFiles/agentFileText'
import { customModels } from '../../../services/models/customModels'
import { menuModels } from '../../../services/models/menuModels'
import { monaco } from '../../CodeEditor/monaco'
import { hover } from '../../LanguageClient/descriptions'

const { Field, Value } = monaco.languages.CompletionItemKind
const fields: Readonly<Record<string, { type: string; description: string }>> = agentFileSchema.properties

type Offer = Pick<monaco.languages.CompletionItem, 'label' | 'detail' | 'documentation'>

/** The values to suggest for each key. */
const valuesOf: Readonly<Record<string, () => Offer[] | Promise<Offer[]>>> = {
  provider: () => AGENT_PROVIDERS.map((label) => ({ label, detail: 'enum 值' })),
  model: () => [
    ...menuModels().map(({ id, name }) => ({ label: id, detail: 'enum 值', documentation: name })),
    ...customModels().map(({ model, name }) => ({ label: model, detail: 'enum 值', documentation: name })),
  ],
  autoApproveTools: () => ['true', 'false'].map((label) => ({ label, detail: 'boolean 值' })),
  tools,
}

/** Suggests all tools that are available now. */
async function tools(): Promise<Offer[]> {
  const result = await hostApi.tools.list()
  if (!result.success) return []
  return result.data.map(({ name, description }) => ({
    label: name,
    detail: '工具',
    documentation: description,
  }))
}

function missingKeys(settings: string): Offer[] {
  // Only names followed by a colon count as present, so a key that is still being typed isn't left
  // out because of its own line.
  const present = Array.from(settings.matchAll(/^\s*([\w-]+)\s*:/gm), ([, key]) => key)
  return Object.entries(fields)
    .filter(([key]) => !present.includes(key))
    .map(([label, { type, description }]) => ({ label, detail: type, documentation: description }))
}

/** Returns suggestions for the text before the cursor, and the part of it that they replace. */
async function offersFor(line: string, settings: string) {
  // List items are tested first, because a lone '-' would also match the key pattern below. For '
  // - re' the word is 're'.
  const [item, itemWord = ''] = /^\s*-\s*([\w-]*)$/.exec(line) ?? []
  if (item) return { word: itemWord, offers: await tools() }
  const [pair, key = '', value = ''] = /^\s*(\w+)\s*:\s*([\w./:-]*)$/.exec(line) ?? []
  // For 'model: gp' the key is 'model' and the word is 'gp'. The whole match is tested, because
  // the value may still be empty.
  if (pair) {
    // Object.hasOwn keeps inherited names such as 'constructor' from being called as if they had
    // values.
    const offers = Object.hasOwn(valuesOf, key) ? await valuesOf[key]!() : []
    // Tools are written as a list, so a name chosen behind 'tools: ' goes to a new line after '  -
    // '.
    return { word: value, offers, before: key === 'tools' ? '\n  - ' : '' }
  }
  const [begun, word = ''] = /^\s*([\w-]*)$/.exec(line) ?? []
  // An empty line matches with '', so only undefined means that no pattern fits.
  return { word, isKey: true, offers: begun === undefined ? [] : missingKeys(settings) }
}

/** Opens the suggestions for the value after a key was inserted. */
const nextOffers = { id: 'editor.action.triggerSuggest', title: '' }

const completion: monaco.languages.CompletionItemProvider = {
  triggerCharacters: [':', '-', ' '],
  async provideCompletionItems(model, { lineNumber, column }) {
    const { frontmatter } = parseVeskFile(model.getValue())
    if (frontmatter === null || lineNumber > frontmatter.split('\n').length + 2) return { suggestions: [] }
    const line = model.getLineContent(lineNumber).slice(0, column - 1)
    const { word, isKey, offers, before = '' } = await offersFor(line, frontmatter)
    // Columns start at 1: with 'mod' typed and the cursor at column 4, the range is 1 to 4.
    const range = new monaco.Range(lineNumber, column - word.length, lineNumber, column)
    const suggestions = offers.map((offer) => ({
      ...offer,
      kind: isKey ? Field : Value,
      command: isKey ? nextOffers : undefined,
      insertText: `${before}${String(offer.label)}${isKey ? ': ' : ''}`,
      range,
    }))
    return { suggestions }
  },
}

// Exclusive, because the code editor's own suggestions would repeat these.
const agentFiles = { scheme: 'file', pattern: '**/*.vesk', exclusive: true }
monaco.languages.registerCompletionItemProvider(agentFiles, completion)
monaco.languages.registerHoverProvider(agentFiles, hover)
