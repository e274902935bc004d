declare module 'monaco-editor/languages/features/json/jsonMode' {
  import type { LanguageServiceDefaults } from 'monaco-editor/languages/features/json/register'

  /** Serves a language with the widget's service for JSON. */
  export function setupMode(
    defaults: Omit<LanguageServiceDefaults, 'setDiagnosticsOptions' | 'setModeConfiguration'>,
  ): void
}
