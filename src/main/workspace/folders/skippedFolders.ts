// The folders that one part of the program or another passes by. The lists differ on purpose.

/** The agent's searches and recursive lists: what others made, and what programs keep for themselves. */
export const SKIPPED_BY_TOOLS: ReadonlySet<string> = new Set(
  `node_modules .git .rezazevar dist build out .next .nuxt coverage .cache target __pycache__ .venv
   venv`.split(/\s+/),
)

/** The page's file tree, search and watches: made by tools, large, and never what the user looks for. */
const HIDDEN_FROM_USER: ReadonlySet<string> = new Set(
  `node_modules .git .svn .hg __pycache__ .DS_Store dist build .next .cache target out vendor
   bower_components jspm_packages`.split(/\s+/),
)

const KEPT_BY_PROGRAMS: ReadonlySet<string> = new Set('.git .svn .hg .DS_Store'.split(' '))

/** Snapshots: packages, caches and what programs keep for themselves. */
export const NEVER_KEPT: ReadonlySet<string> = new Set(
  `.git .hg .svn .rezazevar node_modules bower_components jspm_packages .pnpm-store __pycache__ .cache
   .venv .tox .gradle .parcel-cache .turbo .DS_Store`.split(/\s+/),
)

/** Snapshots: made by builds, unless the repository keeps them. */
export const BUILD_FOLDERS: ReadonlySet<string> = new Set(
  `dist build out target bin obj .next .nuxt .output .svelte-kit .angular .vite coverage
   storybook-static`.split(/\s+/),
)

/** The index of a project's symbols: packages, and what builds and editors write. */
export const LEFT_OUT_OF_INDEX: ReadonlySet<string> = new Set(
  'node_modules .git dist build .next __pycache__ .venv venv target .idea .vscode'.split(' '),
)

/** Where tasks put finished files, in the folder that they work in. */
export const outputFolderName = '.quorvel-output'

export function isGenerated(name: string): boolean {
  return HIDDEN_FROM_USER.has(name)
}

/** Whether an entry is nothing to look at even for one who looks at hidden files. */
export function isKeptByPrograms(name: string): boolean {
  return KEPT_BY_PROGRAMS.has(name)
}

/** Whether the tree and the search of a workspace show an entry of this name. */
export function isShown(name: string): boolean {
  return !HIDDEN_FROM_USER.has(name) && (!name.startsWith('.') || name === outputFolderName)
}
