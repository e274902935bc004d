import type { OfferedTool } from './types'

/**
 * Converts tool names for services, which accept only letters, digits, "_" and "-", and at most 64 characters. Names
 * in answers are converted back.
 */
export class ToolNames {
  private readonly wireNames = new Map<string, string>()
  private readonly realNames = new Map<string, string>()

  /** Registers the names. Valid ones come first, so that no converted name takes their place. */
  register(tools: OfferedTool[]): void {
    const fits = (tool: OfferedTool) => /^[\w-]{1,64}$/.test(tool.name)
    for (const tool of [...tools.filter(fits), ...tools.filter((tool) => !fits(tool))])
      this.wireName(tool.name)
  }

  /** Returns the name for the service, which is the same in each request. */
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

  realName = (wireName: string): string =>
    this.realNames.get(wireName) ?? nearestToolName(wireName, this.wireNames.keys())
}

/** Corrects names such as `file_write` or `functions.file-write` for "file-write". Returns unknown names unchanged. */
export function nearestToolName(written: string, names: Iterable<string>): string {
  const known = [...names]
  if (known.includes(written)) return written
  const plain = (name: string) =>
    name
      .toLowerCase()
      .replace(/^functions?[.:/]/, '')
      .replace(/[_\s]/g, '-')
  const near = known.filter((name) => plain(name) === plain(written))
  return near.length === 1 && near[0] ? near[0] : written
}
