import { existsSync, readFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { decode, type SourceMapMappings } from '@jridgewell/sourcemap-codec'
import { isRecord, listOf, parseRecord } from '../../../shared/record'
import { realPathOf } from '../../base/files/paths'
import { PACKAGES_AND_CACHES } from '../../workspace/folders/skippedFolders'

/** A position in a file. Lines and columns are counted from 0. */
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
/** If a line has no code, such as a comment, its breakpoint is set at most this many lines below. */
const mostLinesDown = 30

/** Finds the source position of compiled code and the reverse, with the source maps beside compiled files. */
export class SourceMaps {
  /** Source maps by the path of the compiled file. */
  private readonly maps = new Map<string, SourceMap | undefined>()
  private compiled?: Promise<string[]>

  constructor(private readonly folder: string) {}

  /** Returns the compiled positions of a source line; an empty list if the file isn't compiled. */
  async compiledFrom({ path, line }: Pick<CodePlace, 'path' | 'line'>): Promise<CodePlace[]> {
    const source = realPathOf(path)
    this.compiled ??= findCompiled(realPathOf(this.folder))
    const places = (await this.compiled).map((file) => compiledPlace(file, this.mapOf(file), source, line))
    return places.filter((place) => place !== undefined)
  }

  /** Returns the source position of compiled code. `mapUrl` is the map's address from the script. */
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

function compiledPlace(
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
      // If a line was compiled to several lines, use the last one: the lines before it only define exports.
      const isBetter = !nearest || from < nearest.from || (from === nearest.from && line > nearest.line)
      if (isBetter) nearest = { path, line, column: segment[0], from }
    }
  })
  return nearest && { path, line: nearest.line, column: nearest.column }
}

/** Returns undefined if there is no valid source map. */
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

/** Finds all compiled files that have a source map. */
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
