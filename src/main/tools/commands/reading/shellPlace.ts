import { isAbsolute, resolve } from 'node:path'
import { isFolder } from '../../../base/files/fileEntry'
import { homeFolder } from '../../../base/program/appFolders'
import type { ShellWord } from './shellTokens'

/** The folders that a shell may be in. */
export interface ShellPlace {
  folders: string[]
  previous: string[]
  /** Where it still is when the last `cd` has failed. */
  ifFailed: string[]
}

export function isChange(name: string): boolean {
  return name === 'cd' || name === 'chdir' || name === 'pushd' || name === 'popd'
}

/** Follows a `cd` and its like. */
export function change(place: ShellPlace, name: string, args: ShellWord[]): void {
  const target = changeTarget(args)
  const before = place.folders
  if (name === 'popd' || target?.text === '-') place.folders = place.previous
  else if (target) place.folders = moved(place, target).folders
  else if (name !== 'pushd') place.folders = [homeFolder()]
  place.previous = before
  if (!place.folders.every(isFolder)) place.ifFailed = [...place.ifFailed, ...before]
}

/** The folder that a `cd` names. */
export function changeTarget(args: readonly ShellWord[]): ShellWord | undefined {
  return args.find(({ text }) => text === '-' || !/^(?:-|\/d$)/i.test(text))
}

export function moved(place: ShellPlace, { text, isUnknown }: ShellWord): ShellPlace {
  if (isUnknown) return { ...place, folders: [] }
  const folders = isAbsolute(text) ? [resolve(text)] : place.folders.map((folder) => resolve(folder, text))
  return { ...place, folders: [...new Set(folders)] }
}

/** Past anything but `&&` the commands run whether or not the `cd` before has worked. */
export function settle(place: ShellPlace): void {
  if (place.ifFailed.length > 0) place.folders = [...new Set([...place.folders, ...place.ifFailed])]
  place.ifFailed = []
}
