import { existsSync, readFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { decode, type SourceMapMappings } from '@jridgewell/sourcemap-codec'
import { isRecord, listOf, parseRecord } from '../../../shared/record'
import { realPathOf } from '../../base/files/paths'
import { PACKAGES_AND_CACHES } from '../../workspace/folders/skippedFolders'

/** Lines and columns count from 0. */
export interface CodePlace {
  path: string
  line: number
  column: number
}

interface SourceMap {
  sources: string[]
  mappings: SourceMapMappings
}

const mostFolders = 5000
/** How far below a line without code, such as a comment, its breakpoint may come to stand. */
const mostLinesDown = 30

/** Where the code that runs was written, when a compiler has made it: the maps that it leaves beside its files tell. */
export class SourceMaps {
  /** By the path of the compiled file. */
  private readonly maps = new Map<string, SourceMap | undefined>()
  private compiled?: Promise<string[]>

  constructor(private readonly folder: string) {}

  /** Where the program runs a line of a source file; none when no compiled file comes from it. */
  async compiledFrom({ path, line }: Pick<CodePlace, 'path' | 'line'>): Promise<CodePlace[]> {
    const source = realPathOf(path)
    this.compiled ??= findCompiled(realPathOf(this.folder))
    const places = (await this.compiled).map((file) => placeIn(file, this.mapOf(file), source, line))
    return places.filter((place) => place !== undefined)
  }

  /** `mapUrl` is what the script says of its map. */
  sourceOf({ path, line, column }: CodePlace, mapUrl: string | undefined): CodePlace | undefined {
    const map = mapUrl ? this.mapOf(path, mapUrl) : undefined
    const segments = map?.mappings[line] ?? []
    const segment = segments.findLast(([at]) => at <= column) ?? segments[0]
    const source = segment?.length === 1 ? undefined : map?.sources[segment?.[1] ?? -1]
    if (!source || !existsSync(source)) return undefined
    return { path: source, line: segment![2]!, column: segment![3]! }
  }

  private mapOf(path: string, url?: string): SourceMap | undefined {
    if (!this.maps.has(path)) this.maps.set(path, readMap(path, url))
    return this.maps.get(path)
  }
}

function placeIn(
  path: string,
  map: SourceMap | undefined,
  source: string,
  wanted: number,
): CodePlace | undefined {
  const index = map?.sources.indexOf(source) ?? -1
  if (index < 0) return undefined
  let nearest: (CodePlace & { from: number }) | undefined
  map!.mappings.forEach((segments, line) => {
    for (const segment of segments) {
      if (segment.length === 1 || segment[1] !== index) continue
      const from = segment[2]
      if (from < wanted || from - wanted > mostLinesDown) continue
      // Of a line that became several, the last does its work: those before it announce what is exported.
      const isBetter = !nearest || from < nearest.from || (from === nearest.from && line > nearest.line)
      if (isBetter) nearest = { path, line, column: segment[0], from }
    }
  })
  return nearest && { path, line: nearest.line, column: nearest.column }
}

/** Undefined when there is none that can be read. */
function readMap(compiled: string, url = `${compiled}.map`): SourceMap | undefined {
  try {
    const [, data] = /^data:[^,]*;base64,(.*)$/.exec(url) ?? []
    const file = url.startsWith('file:') ? fileURLToPath(url) : resolve(dirname(compiled), decodeURI(url))
    const map = parseRecord(data ? Buffer.from(data, 'base64').toString() : readFileSync(file, 'utf8'))
    if (!isRecord(map) || typeof map.mappings !== 'string') return undefined
    const root = resolve(
      dirname(data ? compiled : file),
      typeof map.sourceRoot === 'string' ? map.sourceRoot : '',
    )
    const sources = listOf(map.sources).map((source) => {
      const name = String(source)
      return realPathOf(name.startsWith('file:') ? fileURLToPath(name) : resolve(root, name))
    })
    return { sources, mappings: decode(map.mappings) }
  } catch {
    return undefined
  }
}

/** Programs with a map beside them. */
async function findCompiled(top: string): Promise<string[]> {
  const found: string[] = []
  const folders = [top]
  for (let at = 0; at < folders.length && at < mostFolders; at++) {
    const folder = folders[at]!
    for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
      if (entry.isDirectory() && !PACKAGES_AND_CACHES.has(entry.name)) folders.push(join(folder, entry.name))
      else if (/\.[cm]?js\.map$/.test(entry.name))
        found.push(join(folder, entry.name.slice(0, -'.map'.length)))
    }
  }
  return found
}
