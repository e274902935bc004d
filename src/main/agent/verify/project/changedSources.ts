import { existsSync } from 'node:fs'
import { basename, dirname, extname, join } from 'node:path'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { foldersUpFrom } from '../../../base/files/paths'
import { readManifest, readTextOf } from '../../../tools/commands/projectFiles'
import { outputFolderName } from '../../../workspace/folders/skippedFolders'
import { buildScriptOf } from './projectScripts'
import { packagesIn } from './packages'

/** Matches texts, pictures and other files that builds rarely read. */
const contentName =
  /\.(?:mdx?|markdown|txt|rst|adoc|log|csv|docx?|xlsx?|pptx?|pdf|png|jpe?g|gif|webp|bmp|tmp|bak)$|^(?:LICENSE|NOTICE|AUTHORS|(?:docker-compose.*|compose)\.ya?ml|Dockerfile|\.(?:gitignore|gitattributes|dockerignore|editorconfig))$/i
/** Folders with settings of editors and code hosting services. */
const serviceFolders = new Set(['.github', '.gitlab', '.vscode', '.idea', outputFolderName])
const sourceTextName = /^(?:requirements.*|CMakeLists|constraints.*)\.txt$/i

/** Returns the files changed by a tool call that may affect a build or a test. */
export function sourcesChangedBy({ changedFiles = [] }: ToolExecutionRecord): string[] {
  /** The answers for each folder and file type, because a command can change thousands of pictures. */
  const areRead = new Map<string, boolean>()
  return changedFiles.filter((path) => {
    if (path.split(/[\\/]/).some((part) => serviceFolders.has(part))) return false
    const name = basename(path)
    if (!contentName.test(name) || sourceTextName.test(name)) return true
    const folder = dirname(path)
    const ending = extname(path).toLowerCase()
    const kind = join(folder, ending)
    const isRead = areRead.get(kind) ?? isReadByBuild(folder, ending)
    areRead.set(kind, isRead)
    return isRead
  })
}

/** Matches names of packages that process Markdown. */
const readsMarkdown =
  /mdx|markdown|remark|marked|gray-matter|vitepress|vuepress|docusaurus|astro|eleventy|gatsby|nextra|hexo|contentlayer|velite|slidev|rspress|nuxt\/content/

/** Whether the build of the folder's project reads files of this type. */
function isReadByBuild(folder: string, ending: string): boolean {
  const project = projectOf(folder)
  const build = project && buildScriptOf(project)
  if (!build) return false
  const isMarkdown = /^\.(?:mdx?|markdown)$/.test(ending)
  if (isMarkdown && Object.keys(packagesIn(readManifest(project))).some((name) => readsMarkdown.test(name)))
    return true
  const programs = build.text.split(/[\s;&|"']+/).filter((word) => /\.[cm]?[jt]s$/.test(word))
  return ending !== '' && programs.some((file) => readTextOf(join(build.folder, file)).includes(ending))
}

function projectOf(folder: string): string | undefined {
  return foldersUpFrom(folder).find((parent) => existsSync(join(parent, 'package.json')))
}
