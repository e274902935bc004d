import type { OfferedTool } from './types'

/** Services take only letters, digits, "_" and "-" in a tool's name, and at most 64 of them. */
export class ToolNames {
  private readonly wireNames = new Map<string, string>()
  private readonly realNames = new Map<string, string>()

  /** Names that fit come first, so that no other takes their place. */
  offer(tools: OfferedTool[]): void {
    const fits = (tool: OfferedTool) => /^[\w-]{1,64}$/.test(tool.name)
    for (const tool of [...tools.filter(fits), ...tools.filter((tool) => !fits(tool))])
      this.wireName(tool.name)
  }

  /** The name in the requests; the same each time. */
  wireName(name: string): string {
    const known = this.wireNames.get(name)
    if (known !== undefined) return known
    const plain = name.replace(/[^\w-]/g, '_').slice(0, 64) || '_'
    let wireName = plain
    for (let n = 2; this.realNames.has(wireName); n++) wireName = `${plain.slice(0, 61)}_${n}`
    this.wireNames.set(name, wireName)
    this.realNames.set(wireName, name)
    return wireName
  }

  realName = (wireName: string): string => this.realNames.get(wireName) ?? wireName
}
