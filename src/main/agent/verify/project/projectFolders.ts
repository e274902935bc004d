import { existsSync, readdirSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { isFolder } from '../../../base/files/fileEntry'
import { isNamedInside, isSubPath } from '../../../base/files/paths'
import { homeFolder } from '../../../base/program/appFolders'

const markers =
  `package.json pyproject.toml requirements.txt go.mod Cargo.toml pom.xml build.gradle build.gradle.kts
  setup.py`.split(/\s+/)

/** Whether a folder is the root of a project, as its files show. */
function isProject(folder: string): boolean {
  return markers.some((name) => existsSync(join(folder, name))) || hasEntry(folder, /\.csproj$/)
}

/** Matches folders with templates and test fixtures, which aren't projects to work on. */
const sampleFolder = /(?:^|[\\/])(?:__fixtures__|fixtures?|testdata|templates?)(?:[\\/]|$)/

/** Returns the root of the project that contains a folder. */
export function projectAround(folder: string, workspace: string): string | undefined {
  const isSample = (at: string) =>
    workspace !== '' && isNamedInside(workspace, at) && sampleFolder.test(relative(workspace, at))
  return nearestFolder(folder, workspace, (at) => isProject(at) && !isSample(at))
}

export function hasEntry(folder: string, name: RegExp): boolean {
  try {
    return readdirSync(folder).some((entry) => name.test(entry))
  } catch {
    return false // deleted, or no read permission
  }
}

/**
 * Returns the nearest folder at or above a path that matches. Folders in the workspace are preferred. The home folder
 * and the folders above it are never returned, because they aren't projects.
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
