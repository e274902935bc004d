import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { link, readdir, readFile, rename, rm, stat, utimes } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isRecord } from '../../../../shared/record'
import { ignoreAbsent } from '../../../base/files/fileEntry'
import { readJson, writeJson } from '../../../base/files/jsonFile'
import { realPathOf } from '../../../base/files/paths'
import { privateTempFolder } from '../../../base/files/privateTempFolder'
import { noteUnfinishedWrite } from '../../../base/files/unfinishedWrites'
import { writeWhole } from '../../../base/files/writeWhole'
import { userDataFolder } from '../../../base/program/appFolders'
import { writeStartupLog } from '../../../base/program/startupLog'
import { literalPattern } from '../../../base/text/literalPattern'
import { type MarkerLine, markerLine } from './markerLine'

/** A source with a marker in it, and all that is needed to take that out again. */
interface MarkedSource extends MarkerLine {
  path: string
  /** Its bytes as base64. */
  original: string
  modifiedMs: number
}

const longestSource = 256 * 1024
const copiesFolder = () => join(userDataFolder(), 'marked-sources')

/**
 * Whether what runs loads a source, which for that time holds a line that leaves a sign. `run` answers whether it has
 * come to its end; without that, or in a language without such a line, nobody knows. To be called in a probe's turn.
 */
export async function isLoadedBy(path: string, run: () => Promise<boolean>): Promise<boolean | undefined> {
  const file = realPathOf(path)
  const { size, mtimeMs: modifiedMs } = await stat(file)
  if (size > longestSource) return undefined
  const bytes = await readFile(file)
  const sign = join(privateTempFolder('quorvel-signs'), randomUUID())
  const marker = markerLine(file, bytes.toString('latin1'), sign)
  if (!marker) return undefined
  const source = { path: file, original: bytes.toString('base64'), modifiedMs, ...marker }
  const copy = join(copiesFolder(), `${randomUUID()}.json`)
  const aside = join(dirname(file), `.${randomUUID()}.tmp`)
  const forget = await noteUnfinishedWrite(aside)
  try {
    await writeJson(copy, source, { indent: 0, mode: 0o600 })
    await link(file, aside)
    await writeWhole(file, markedBytes(source))
    return (await run()) ? existsSync(sign) : undefined
  } finally {
    // If this fails, the next start of the program finds all that the rest would remove.
    await takeMarkerOut(source, aside)
    for (const left of [aside, copy, sign]) await rm(left, { force: true })
    await forget()
  }
}

/** Takes out the markers that a killed program has left. It takes a probe's turn. */
export async function removeLeftMarkers(): Promise<void> {
  for (const name of await readdir(copiesFolder()).catch(() => [])) {
    const copy = join(copiesFolder(), name)
    try {
      const source = await readJson(copy, isMarkedSource)
      if (source && !existsSync(dirname(source.path))) continue // on a disk that isn't there now
      if (source) await takeMarkerOut(source)
      await rm(copy)
    } catch (error) {
      writeStartupLog('MARKED_SOURCE', error) // tried again at the next start
    }
  }
}

/** The old text comes back only in place of the marked one. From what others have made of that, just the line goes. */
async function takeMarkerOut(source: MarkedSource, aside?: string): Promise<void> {
  const { path, line, original, modifiedMs } = source
  const now = await readFile(path).catch(ignoreAbsent)
  if (!now) return
  if (!now.equals(markedBytes(source))) {
    const text = now.toString('latin1')
    const rest = text.replace(new RegExp(`${literalPattern(line.trim())}\r?\n?`), '')
    if (rest !== text) await writeWhole(path, Buffer.from(rest, 'latin1'))
    return
  }
  if (aside && (await moveBack(aside, source))) return
  await writeWhole(path, Buffer.from(original, 'base64'))
  await utimes(path, Date.now() / 1000, modifiedMs / 1000)
}

/** The very file, with its times and rights. Where it couldn't be replaced, it was written to itself and holds the marker too. */
async function moveBack(aside: string, source: MarkedSource): Promise<boolean> {
  try {
    if ((await readFile(aside)).equals(markedBytes(source))) return false
    await rename(aside, source.path)
    return true
  } catch {
    return false // its copy is written in its place
  }
}

function markedBytes({ original, at, line }: MarkedSource): Buffer {
  const bytes = Buffer.from(original, 'base64')
  return Buffer.concat([bytes.subarray(0, at), Buffer.from(line), bytes.subarray(at)])
}

function isMarkedSource(value: unknown): value is MarkedSource {
  if (!isRecord(value)) return false
  const { path, original, line, at, modifiedMs } = value
  const areTexts = [path, original, line].every((text) => typeof text === 'string')
  return areTexts && typeof at === 'number' && typeof modifiedMs === 'number'
}
