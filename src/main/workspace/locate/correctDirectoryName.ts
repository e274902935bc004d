import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'
import { isNamedInside } from '../../base/files/paths'

/** A path with one folder written a little wrong ("component" for "components") as it really is; else nothing. */
export async function correctDirectoryName(path: string, folder: string): Promise<string | undefined> {
  if (existsSync(path) || !isNamedInside(folder, path)) return undefined
  let place = folder
  let isCorrected = false
  for (const name of relative(folder, path).split(sep)) {
    const next = join(place, name)
    if (existsSync(next)) {
      place = next
      continue
    }
    const [alike, ...others] = await foldersLike(name, place)
    if (isCorrected || !alike || others.length > 0) return undefined
    isCorrected = true
    place = join(place, alike)
  }
  return place
}

async function foldersLike(name: string, parent: string): Promise<string[]> {
  const wanted = name.toLowerCase()
  const entries = await readdir(parent, { withFileTypes: true }).catch(() => [])
  return entries.flatMap((entry) => {
    const known = entry.name.toLowerCase()
    const isLike =
      Math.abs(known.length - wanted.length) <= 3 && (known.startsWith(wanted) || wanted.startsWith(known))
    return entry.isDirectory() && isLike && entry.name !== name ? [entry.name] : []
  })
}
