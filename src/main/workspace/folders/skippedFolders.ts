// The folders that parts of the program skip. The lists differ on purpose.

/** Skipped by the agent's searches and recursive lists: installed or generated files, and other programs' data. */
export const SKIPPED_BY_TOOLS: ReadonlySet<string> = new Set(
  `node_modules .git .rezazevar dist build out .next .nuxt coverage .cache target __pycache__ .venv
   venv`.split(/\s+/),
)

/** Hidden in the page's file tree, search and file watching: large generated folders that users don't look for. */
const HIDDEN_FROM_USER: ReadonlySet<string> = new Set(
  `node_modules .git .svn .hg __pycache__ .DS_Store dist build .next .cache target out vendor
   bower_components jspm_packages`.split(/\s+/),
)

const KEPT_BY_PROGRAMS: ReadonlySet<string> = new Set('.git .svn .hg .DS_Store'.split(' '))

/** Never part of snapshots: packages, caches and other programs' data. */
export const PACKAGES_AND_CACHES: ReadonlySet<string> = new Set(
  `.git .hg .svn .rezazevar node_modules bower_components jspm_packages .pnpm-store __pycache__ .cache
   .venv .tox .gradle .parcel-cache .turbo .DS_Store`.split(/\s+/),
)

/** Build results, which snapshots leave out unless the repository contains them. */
export const BUILD_FOLDERS: ReadonlySet<string> = new Set(
  `dist build out target bin obj .next .nuxt .output .svelte-kit .angular .vite coverage
   storybook-static`.split(/\s+/),
)

/** Left out of a project's symbol index: packages, build results and editor settings. */
export const LEFT_OUT_OF_INDEX: ReadonlySet<string> = new Set(
  'node_modules .git dist build .next __pycache__ .venv venv target .idea .vscode'.split(' '),
)

/** The folder in a workspace where tasks put finished files. */
export const outputFolderName = '.quorvel-output'

export function isGenerated(name: string): boolean {
  return HIDDEN_FROM_USER.has(name)
}

/** Whether an entry is hidden even from users who show hidden files. */
export function isKeptByPrograms(name: string): boolean {
  return KEPT_BY_PROGRAMS.has(name)
}

/** Whether a workspace's file tree and search show an entry of this name. */
export function isShown(name: string): boolean {
  return !HIDDEN_FROM_USER.has(name) && (!name.startsWith('.') || name === outputFolderName)
}
