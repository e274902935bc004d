import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { mayBeWorkedIn } from '../folders/pathRules'

const markers = ['package.json', 'vite.config.ts', 'vite.config.js', 'pyproject.toml', 'go.mod', 'Cargo.toml']

/** The nearest folder that looks like a project, at most two above; else the folder itself. */
export function projectRootOf(folder: string): string {
  const candidates = [folder, dirname(folder), dirname(dirname(folder))]
  const isProject = (path: string) => markers.some((marker) => existsSync(join(path, marker)))
  return candidates.find((path) => mayBeWorkedIn(path) && isProject(path)) ?? folder
}
