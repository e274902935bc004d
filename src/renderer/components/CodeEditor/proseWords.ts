import { Extensions } from 'monaco-editor/platform/configuration/common/configurationRegistry'
import { Registry } from 'monaco-editor/platform/registry/common/platform'

const NO_WORDS = { 'editor.wordBasedSuggestions': 'off' }

/**
 * Enter ends a line of prose, and doesn't make the word before it another one of the text. An editor's own option for
 * that would hold for all editors. To be called before the first is made, which reads the defaults.
 */
export const offerNoWordsInProse = (): void =>
  Registry.as(Extensions.Configuration).registerDefaultConfigurations([
    { overrides: { '[markdown]': NO_WORDS, '[plaintext]': NO_WORDS } },
  ])
