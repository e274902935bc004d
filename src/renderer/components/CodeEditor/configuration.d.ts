/**
 * Declares the parts of two Monaco modules through which default settings can be registered: the
 * literal identifier from the first selects the registry in the second.
 */
declare module 'monaco-editor/platform/configuration/common/configurationRegistry' {
  export const Extensions: { Configuration: 'base.contributions.configuration' }
}

declare module 'monaco-editor/platform/registry/common/platform' {
  interface ConfigurationRegistry {
    /** Keys are setting names, or languages such as `[markdown]`. */
    registerDefaultConfigurations(defaults: { overrides: Record<string, unknown> }[]): void
  }

  export const Registry: { as(id: 'base.contributions.configuration'): ConfigurationRegistry }
}
