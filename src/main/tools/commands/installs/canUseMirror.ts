import { dirname, join, resolve } from 'node:path'
import { foldersUpFrom } from '../../../base/files/paths'
import { homeFolder } from '../../../base/program/appFolders'
import { readManifest, readTextOf } from '../projectFiles'

/**
 * Whether installs in this folder can use the public mirror. They can't if a registry is configured, because the
 * names of private packages would be sent to the mirror. Yarn 2 and later doesn't support the option.
 */
export function canUseMirror(folder: string): boolean {
  const variable = /^(?:npm_config_(?:.*:)?registry|yarn_registry|yarn_npm_registry_server)$/i
  if (Object.keys(process.env).some((name) => variable.test(name) && process.env[name])) return false
  const folders = [
    ...foldersUpFrom(resolve(folder)),
    homeFolder(),
    join(dirname(process.execPath), '..', 'etc'),
  ]
  return !folders.some(isModernYarn) && !folders.some(namesRegistry)
}

const files = ['.npmrc', 'npmrc', '.yarnrc', 'pnpm-workspace.yaml']

function namesRegistry(folder: string): boolean {
  const setting = /^\s*["']?(?:@[^:\s]+:)?registr(?:y|ies)\b/m
  return files.some((name) => setting.test(readTextOf(join(folder, name))))
}

function isModernYarn(folder: string): boolean {
  return (
    /^yarn@(?!1\.)/.test(String(readManifest(folder).packageManager)) ||
    readTextOf(join(folder, '.yarnrc.yml')) !== ''
  )
}
