import { readdirSync } from 'node:fs'
import { basename, join, relative, sep } from 'node:path'

/** Folders that a build or an install makes again. */
const madeFolders = new Set(
  `node_modules bower_components jspm_packages .pnpm-store dist build out .next .output .nuxt .svelte-kit .angular .cache .turbo .parcel-cache .vite .swc .gradle
   coverage .nyc_output __pycache__ .pytest_cache .mypy_cache .ruff_cache .tox .venv venv target storybook-static temp tmp
   .DS_Store`.split(/\s+/),
)
const madeFile =
  /^(?:package-lock\.json|yarn\.lock|pnpm-lock\.yaml|.*\.(?:log|tmp|temp|pid|swp|tsbuildinfo|pyc|egg-info)|.*~)$/i

/** Whether programs make again what lies at a path below this folder. */
export function isMadeAgain(path: string, below: string): boolean {
  if (madeFile.test(basename(path))) return true
  const names = relative(below, path).split(sep)
  return names.some((name, at) => isMadeFolder(name, () => join(below, ...names.slice(0, at))))
}

/** Beside a .NET project "bin" and "obj" are made by builds; elsewhere they hold what people wrote. */
function isMadeFolder(name: string, parent: () => string): boolean {
  if (name !== 'bin' && name !== 'obj') return madeFolders.has(name)
  try {
    return readdirSync(parent()).some((file) => /\.(?:cs|fs|vb)proj$|\.sln$/.test(file))
  } catch {
    return false
  }
}
