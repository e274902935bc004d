import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { canBeWorkspace } from '../folders/pathRules'

const markers = ['package.json', 'vite.config.ts', 'vite.config.js', 'pyproject.toml', 'go.mod', 'Cargo.toml']

/** Returns the nearest folder that contains a project, at most two levels up; else the folder itself. */
export function projectRootOf(folder: string): string {
  const candidates = [folder, dirname(folder), dirname(dirname(folder))]
  const isProject = (path: string) => markers.some((marker) => existsSync(join(path, marker)))
  return candidates.find((path) => canBeWorkspace(path) && isProject(path)) ?? folder
}
