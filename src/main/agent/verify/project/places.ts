import { existsSync, readdirSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { isFolder } from '../../../base/files/fileEntry'
import { isNamedInside, isSubPath } from '../../../base/files/paths'
import { homeFolder } from '../../../base/program/appFolders'

const markers =
  `package.json pyproject.toml requirements.txt go.mod Cargo.toml pom.xml build.gradle build.gradle.kts
  setup.py`.split(/\s+/)

/** Whether a folder is the root of a project. */
function isProject(folder: string): boolean {
  return markers.some((name) => existsSync(join(folder, name))) || hasEntry(folder, /\.csproj$/)
}

/** Projects that others are made or tested with, not worked on. */
const sampleFolder = /(?:^|[\\/])(?:__fixtures__|fixtures?|testdata|templates?)(?:[\\/]|$)/

/** The project that a folder belongs to. */
export function projectAround(folder: string, workspace: string): string | undefined {
  const isSample = (at: string) =>
    workspace !== '' && isNamedInside(workspace, at) && sampleFolder.test(relative(workspace, at))
  return nearestFolder(folder, workspace, (at) => isProject(at) && !isSample(at))
}

export function hasEntry(folder: string, name: RegExp): boolean {
  try {
    return readdirSync(folder).some((entry) => name.test(entry))
  } catch {
    return false // gone, or closed to us
  }
}

/**
 * The nearest folder from a path upwards that fits, looked for in the workspace first. Never the home folder or one
 * above it: whatever lies there belongs to no project.
 */
export function nearestFolder(
  path: string,
  workspace: string,
  fits: (folder: string) => boolean,
): string | undefined {
  const folders = foldersAbove(path)
  const inside = folders.filter((folder) => workspace && isNamedInside(workspace, folder))
  return inside.find(fits) ?? folders.slice(inside.length).find(fits)
}

function foldersAbove(path: string): string[] {
  const folders: string[] = []
  for (let at = path; !isSubPath(at, homeFolder()) && dirname(at) !== at; at = dirname(at))
    if (isFolder(at)) folders.push(at)
  return folders
}
