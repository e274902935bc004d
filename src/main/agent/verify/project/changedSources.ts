import { existsSync } from 'node:fs'
import { basename, dirname, extname, join } from 'node:path'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { readManifest, readTextOf } from '../../../tools/commands/projectFiles'
import { outputFolderName } from '../../../workspace/folders/skippedFolders'
import { buildScriptOf } from './projectScripts'
import { packagesIn } from './packages'

/** Texts and pictures, which few builds read. */
const contentName =
  /\.(?:mdx?|markdown|txt|rst|adoc|log|csv|docx?|xlsx?|pptx?|pdf|png|jpe?g|gif|webp|bmp|tmp|bak)$|^(?:LICENSE|NOTICE|AUTHORS|(?:docker-compose.*|compose)\.ya?ml|Dockerfile|\.(?:gitignore|gitattributes|dockerignore|editorconfig))$/i
/** Settings of editors and of the place where the code is kept. */
const serviceFolders = new Set(['.github', '.gitlab', '.vscode', '.idea', outputFolderName])
const namedLikeContent = /^(?:requirements.*|CMakeLists|constraints.*)\.txt$/i

/** The files by which a call may have broken a build or a test. */
export function sourcesChangedBy({ changedFiles = [] }: ToolExecutionRecord): string[] {
  return changedFiles.filter(isSource)
}

function isSource(path: string): boolean {
  if (path.split(/[\\/]/).some((part) => serviceFolders.has(part))) return false
  const name = basename(path)
  return !contentName.test(name) || namedLikeContent.test(name) || isReadByBuild(path)
}

/** Packages that make pages out of Markdown. */
const readsMarkdown =
  /mdx|markdown|remark|marked|gray-matter|vitepress|vuepress|docusaurus|astro|eleventy|gatsby|nextra|hexo|contentlayer|velite|slidev|rspress|nuxt\/content/

/** Whether the project around a text builds something of such files. */
function isReadByBuild(path: string): boolean {
  const project = projectOf(path)
  const build = project && buildScriptOf(project)
  if (!build) return false
  const ending = extname(path).toLowerCase()
  const isMarkdown = /^\.(?:mdx?|markdown)$/.test(ending)
  if (isMarkdown && Object.keys(packagesIn(readManifest(project))).some((name) => readsMarkdown.test(name)))
    return true
  const programs = build.text.split(/[\s;&|"']+/).filter((word) => /\.[cm]?[jt]s$/.test(word))
  return ending !== '' && programs.some((file) => readTextOf(join(build.folder, file)).includes(ending))
}

function projectOf(path: string): string | undefined {
  for (let at = dirname(path); dirname(at) !== at; at = dirname(at))
    if (existsSync(join(at, 'package.json'))) return at
  return undefined
}
