import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { homeFolder } from '../../base/program/appFolders'

const projectFiles = [
  'package.json',
  'tsconfig.json',
  'jsconfig.json',
  'pyproject.toml',
  'setup.py',
  'requirements.txt',
  'go.mod',
  'go.work',
  'Cargo.toml',
  'compile_commands.json',
]

/** Returns the outermost project that contains a file, because a server doesn't look for settings above its folder. */
export function projectFolderOf(file: string): string {
  const home = homeFolder()
  let project = dirname(file)
  for (let folder = project; folder !== home && folder !== dirname(folder); folder = dirname(folder)) {
    if (existsSync(join(folder, '.git'))) return folder
    if (projectFiles.some((name) => existsSync(join(folder, name)))) project = folder
  }
  return project
}
