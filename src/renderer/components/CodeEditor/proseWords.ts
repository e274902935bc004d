import { Extensions } from 'monaco-editor/platform/configuration/common/configurationRegistry'
import { Registry } from 'monaco-editor/platform/registry/common/platform'

const NO_WORDS = { 'editor.wordBasedSuggestions': 'off' }

/**
 * Disables word suggestions in prose, where Enter would insert a suggestion
 * instead of a line break. Must be called before the first editor is created.
 * The editor option can't be used, because it would apply to all languages.
 */
export const disableWordCompletionInProse = (): void =>
  Registry.as(Extensions.Configuration).registerDefaultConfigurations([
    { overrides: { '[markdown]': NO_WORDS, '[plaintext]': NO_WORDS } },
  ])
