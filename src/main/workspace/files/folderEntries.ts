/** Where tasks put finished files, in the folder that they work in. */
export const outputFolderName = '.quorvel-output'

/** Made by tools, large, and never what the user looks for. */
const generated = new Set(
  `node_modules .git .svn .hg __pycache__ .DS_Store dist build .next .cache target out vendor
   bower_components jspm_packages`.split(/\s+/),
)

/** How many levels of folders below a workspace its tree and its search go into. */
export const deepestLevel = 5

export function isGenerated(name: string): boolean {
  return generated.has(name)
}

/** Whether the tree and the search of a workspace show an entry of this name. */
export function isShown(name: string): boolean {
  return !generated.has(name) && (!name.startsWith('.') || name === outputFolderName)
}
