import type { ToolRegistry } from '../tools/registry/ToolRegistry'
import { PluginTool, type ToolDeclaration, type ToolHandler } from './PluginTool'

/** Manages the tools of one plugin. They are removed with the plugin, which can't register any more after that. */
export class PluginTools {
  private readonly names = new Set<string>()
  private isOpen = true

  constructor(
    private readonly pluginId: string,
    private readonly registry: ToolRegistry,
  ) {}

  open(): void {
    this.isOpen = true
  }

  close(): void {
    this.isOpen = false
    for (const name of this.names) this.registry.unregisterTool(name)
    this.names.clear()
  }

  register(toolName: string, declaration: ToolDeclaration, handler: ToolHandler): void {
    if (!this.isOpen) return
    const name = this.fullName(toolName)
    this.registry.registerTool(new PluginTool(name, declaration, handler))
    this.names.add(name)
  }

  unregister(toolName: string): void {
    const name = this.fullName(toolName)
    if (this.names.delete(name)) this.registry.unregisterTool(name)
  }

  /** Whether a tool with this full name exists, whoever registered it. */
  isKnown(name: string): boolean {
    return this.registry.getTool(name) !== undefined
  }

  /** Adds the information in the manifest to a tool. Values given by the plugin's code take precedence. */
  declare(toolName: string, declared: ToolDeclaration): void {
    const own = this.registry.getTool(this.fullName(toolName))
    const registered = own instanceof PluginTool ? own : undefined
    const known = Object.entries(registered?.declaration ?? {}).filter(([, value]) => value !== undefined)
    const handler = registered?.handler ?? hasNoCode
    this.register(toolName, { ...declared, ...Object.fromEntries(known) }, handler)
  }

  private fullName(toolName: string): string {
    return `plugin:${this.pluginId}:${toolName}`
  }
}

function hasNoCode(): never {
  throw new Error('插件只声明了这个工具，没有提供它的代码。请改用别的工具。')
}
