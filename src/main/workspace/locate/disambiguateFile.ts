import { readFileSync, statSync } from 'node:fs'
import { basename, dirname } from 'node:path'
import { literalPattern } from '../../base/text/literalPattern'
import { findSameNameFiles } from './findSameNameFiles'
import { parseStackFrames, symbolsIn } from './parseStackFrames'

export interface Disambiguation {
  /** The one file that is meant. */
  resolved?: string
  /** What told it: the trace's path, the service's name, or the trace's functions. */
  layer: 0 | 1 | 2 | 3
  /** Where it can't be told, all that it may be. */
  candidates: string[]
}

const nothing: Disambiguation = { layer: 0, candidates: [] }
const testFolder = /(?:^|\/)(?:tests?|mocks?|fixtures|__tests__|spec|e2e)\//
const longestSource = 256 * 1024

/** Which of several files of one name an error text speaks of. */
export async function disambiguateFile(
  requested: string,
  workspace: string,
  errorText: string,
): Promise<Disambiguation> {
  const name = basename(requested.replaceAll('\\', '/'))
  const files = await findSameNameFiles(workspace, name)
  if (files.length === 0) return nothing
  const local = (path: string) => path.slice(workspace.length + 1)
  const frames = parseStackFrames(errorText)

  const named = frames.filter(({ filePath }) => basename(filePath) === name)
  const traced = files.filter((file) => named.some(({ filePath }) => endsAlike(local(file), filePath)))
  const all = traced.length > 0 ? traced : files
  const sources = all.filter((file) => !testFolder.test(local(file).toLowerCase()))
  const candidates = sources.length > 0 ? sources : all
  if (candidates.length === 1) return { resolved: candidates[0], layer: 1, candidates }

  const service = serviceNameIn(errorText)
  const served = service ? candidates.filter((file) => belongsTo(local(file), service)) : []
  if (served.length === 1) return { resolved: served[0], layer: 2, candidates: served }
  const left = served.length > 0 ? served : candidates

  const symbols = symbolsIn(frames)
  const defining = left.filter((file) => symbols.some((symbol) => definesSymbol(file, symbol)))
  if (defining.length === 1) return { resolved: defining[0], layer: 3, candidates: defining }
  return { layer: 3, candidates: defining.length > 0 ? defining : left }
}

/** A trace may name a file from further up, or only by its last folders. */
function endsAlike(file: string, named: string): boolean {
  return file === named || file.endsWith(`/${named}`) || named.endsWith(`/${file}`)
}

function serviceNameIn(text: string): string | undefined {
  const labelled = /service(?:[-_]?name)?["']?\s*[=:]\s*["']?([a-z][a-z\d]*(?:[-_][a-z\d]+)*)/i.exec(
    text,
  )?.[1]
  const name =
    labelled && /service/i.test(labelled) ? labelled : /\b[a-z\d]+(?:-[a-z\d]+)*-service\b/.exec(text)?.[0]
  return name?.replaceAll('_', '-').toLowerCase()
}

function belongsTo(file: string, service: string): boolean {
  const path = file.toLowerCase()
  return (
    path.includes(service) ||
    dirname(path)
      .split('/')
      .includes(service.replace(/-service$/, ''))
  )
}

function definesSymbol(file: string, symbol: string): boolean {
  const isShort = (statSync(file, { throwIfNoEntry: false })?.size ?? Infinity) <= longestSource
  const name = literalPattern(symbol)
  const definition = new RegExp(
    `\\b(?:def|function\\*?|func|fn|class|const|let|var|method)\\s+${name}\\b|\\b(?:public|private|protected|static|async)\\s[^\\n;=]*\\b${name}\\s*[(<]`,
  )
  return isShort && definition.test(readFileSync(file, 'utf8'))
}
