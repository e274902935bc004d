/*
 * Adds languages to Monaco: some that borrow a similar language's grammar, JSON with comments, and
 * agent files with embedded YAML and Markdown. Grammars and the JSON mode are loaded only when a
 * language is used. Monaco's own languages must be registered before, because their loaders are
 * looked up here.
 */
import type { languages as Languages } from 'monaco-editor/editor/editor.api'
import { jsonDefaults } from 'monaco-editor/languages/features/json/register'

/** Languages without a grammar in Monaco, and a similar language whose grammar is used instead. */
const SIMILAR_LANGUAGES: Record<string, string> = {
  typescriptreact: 'typescript',
  javascriptreact: 'javascript',
  prisma: 'typescript',
  vue: 'html',
  svelte: 'html',
  sass: 'scss',
  stylus: 'scss',
  terraform: 'hcl',
  protobuf: 'proto',
  makefile: 'shell',
  dotenv: 'ini',
  ignore: 'ini',
}

interface Grammar {
  language: Languages.IMonarchLanguage
  conf: Languages.LanguageConfiguration
}

export function registerOurLanguages(languages: typeof Languages): void {
  const known = languages.getLanguages() as { id: string; loader?(): Promise<Grammar> }[]
  for (const [id, similarId] of Object.entries(SIMILAR_LANGUAGES)) {
    // An identifier can have several entries, so the one with a loader is picked. Each similar
    // language in the table needs such an entry, or registration throws.
    const load = known.find((language) => language.id === similarId && language.loader)!.loader!
    languages.register({ id })
    languages.registerTokensProviderFactory(id, { create: async () => (await load()).language })
    languages.onLanguageEncountered(
      id,
      () => void load().then(({ conf }) => languages.setLanguageConfiguration(id, conf)),
    )
  }
  registerJsonWithComments(languages)
  registerAgentFiles(languages)
}

/** Registers the syntax of agent files: YAML settings between lines of dashes, followed by Markdown. */
function registerAgentFiles(languages: typeof Languages): void {
  languages.register({ id: 'vesk' })
  languages.setMonarchTokensProvider('vesk', {
    tokenizer: {
      root: [[/^---\s*$/, { token: 'delimiter', next: '@settings', nextEmbedded: 'yaml' }]],
      settings: [[/^---/, { token: 'delimiter', next: '@firstLine', nextEmbedded: '@pop' }]],
      firstLine: [[/^.+$/, { token: '@rematch', next: '@instructions', nextEmbedded: 'markdown' }]],
      // The Markdown part continues to the end.
      instructions: [[/^(?!)/, { token: '', nextEmbedded: '@pop' }]],
    },
  })
}

function registerJsonWithComments(languages: typeof Languages): void {
  languages.register({ id: 'jsonc' })
  languages.onLanguage('jsonc', () => void setUpJsonWithComments())
}

async function setUpJsonWithComments(): Promise<void> {
  const { setupMode } = await import('monaco-editor/languages/features/json/jsonMode')
  const { modeConfiguration, diagnosticsOptions, onDidChange } = jsonDefaults
  // The options are copied, so comments and trailing commas are accepted here without changing the
  // defaults of plain JSON.
  setupMode({
    languageId: 'jsonc',
    modeConfiguration,
    diagnosticsOptions: { ...diagnosticsOptions, comments: 'ignore', trailingCommas: 'ignore' },
    onDidChange,
  })
}
