declare module 'monaco-editor/languages/features/json/jsonMode' {
  import type { LanguageServiceDefaults } from 'monaco-editor/languages/features/json/register'

  /** Enables Monaco's JSON support for a language. */
  export function setupMode(
    defaults: Omit<LanguageServiceDefaults, 'setDiagnosticsOptions' | 'setModeConfiguration'>,
  ): void
}
