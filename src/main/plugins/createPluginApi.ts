/*
 * Builds the object through which a plugin's code reaches the program. Tool registrations go to
 * the plugin's own PluginTools, and messages go to the console with a prefix. The other members
 * accept calls without effect, and those that stand for a registration return a Disposable that
 * does nothing.
 */
import type { ToolDeclaration, ToolHandler } from './PluginTool'
import type { PluginTools } from './PluginTools'

export interface Disposable {
  dispose(): unknown
}

const noOperation = (): Disposable => ({ dispose() {} })

/**
 * Creates the API object that is passed to a plugin's `activate` function. Some members do nothing, so that plugins
 * written for other programs can run.
 */
export function createPluginApi(id: string, tools: PluginTools) {
  return {
    registerCommand: noOperation,
    registerTool(name: string, handler: ToolHandler, options: ToolDeclaration = {}): Disposable {
      tools.register(name, options, handler)
      // Removal goes by name, so disposing an earlier registration also removes a later one of the
      // same name.
      return { dispose: () => tools.unregister(name) }
    },
    adoptTool(name: string): Disposable {
      // Looks for a full name such as plugin:greeter:greet, whereas registerTool takes the short
      // one.
      if (!tools.isKnown(name)) console.warn(`[Plugin] Cannot adopt tool "${name}": not found in registry`)
      return noOperation()
    },
    onDidChangeConfiguration: noOperation,
    console: {
      log: (...values: unknown[]) => console.log(`[Plugin:${id}]`, ...values),
      warn: (...values: unknown[]) => console.warn(`[Plugin:${id}]`, ...values),
      error: (...values: unknown[]) => console.error(`[Plugin:${id}]`, ...values),
    },
    window: {
      setStatusBarMessage: noOperation,
      showInformationMessage: (text: string) => console.log(`[Plugin Info] ${text}`),
      showWarningMessage: (text: string) => console.warn(`[Plugin Warn] ${text}`),
      showErrorMessage: (text: string) => console.error(`[Plugin Error] ${text}`),
    },
  }
}

export type PluginApi = ReturnType<typeof createPluginApi>
