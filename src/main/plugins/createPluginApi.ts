import type { ToolDeclaration, ToolHandler } from './PluginTool'
import type { PluginTools } from './PluginTools'

export interface Disposable {
  dispose(): unknown
}

const nothing = (): Disposable => ({ dispose() {} })

/** What a plugin's `activate` is given. Members that do nothing let plugins run that were written for more. */
export function createPluginApi(id: string, tools: PluginTools) {
  return {
    registerCommand: nothing,
    registerTool(name: string, handler: ToolHandler, options: ToolDeclaration = {}): Disposable {
      tools.register(name, options, handler)
      return { dispose: () => tools.unregister(name) }
    },
    adoptTool(name: string): Disposable {
      if (!tools.isKnown(name)) console.warn(`[Plugin] Cannot adopt tool "${name}": not found in registry`)
      return nothing()
    },
    onDidChangeConfiguration: nothing,
    console: {
      log: (...values: unknown[]) => console.log(`[Plugin:${id}]`, ...values),
      warn: (...values: unknown[]) => console.warn(`[Plugin:${id}]`, ...values),
      error: (...values: unknown[]) => console.error(`[Plugin:${id}]`, ...values),
    },
    window: {
      setStatusBarMessage: nothing,
      showInformationMessage: (text: string) => console.log(`[Plugin Info] ${text}`),
      showWarningMessage: (text: string) => console.warn(`[Plugin Warn] ${text}`),
      showErrorMessage: (text: string) => console.error(`[Plugin Error] ${text}`),
    },
  }
}

export type PluginApi = ReturnType<typeof createPluginApi>
