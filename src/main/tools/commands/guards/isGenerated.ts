import { readdirSync } from 'node:fs'
import { basename, join, relative, sep } from 'node:path'

/** Folders that a build or install creates again. */
const generatedFolders = new Set(
  `node_modules bower_components jspm_packages .pnpm-store dist build out .next .output .nuxt .svelte-kit .angular .cache .turbo .parcel-cache .vite .swc .gradle
   coverage .nyc_output __pycache__ .pytest_cache .mypy_cache .ruff_cache .tox .venv venv target storybook-static temp tmp
   .DS_Store`.split(/\s+/),
)
const generatedFile =
  /^(?:package-lock\.json|yarn\.lock|pnpm-lock\.yaml|.*\.(?:log|tmp|temp|pid|swp|tsbuildinfo|pyc|egg-info)|.*~)$/i

/**
 * Whether the file at a path can be created again by a build or install.
 * @param below the project's folder
 */
export function isGenerated(path: string, below: string): boolean {
  if (generatedFile.test(basename(path))) return true
  const names = relative(below, path).split(sep)
  return names.some((name, at) => isGeneratedFolder(name, () => join(below, ...names.slice(0, at))))
}

/**
 * Whether a folder is created by a build. "bin" and "obj" are only created by .NET projects; elsewhere they can
 * contain source files.
 */
function isGeneratedFolder(name: string, parent: () => string): boolean {
  if (name !== 'bin' && name !== 'obj') return generatedFolders.has(name)
  try {
    return readdirSync(parent()).some((file) => /\.(?:cs|fs|vb)proj$|\.sln$/.test(file))
  } catch {
    return false
  }
}
