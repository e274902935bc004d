/*
 * Chooses a check by file name and turns what it rejects into errors, all of the kind 'syntax'.
 * Scripts and settings files go to checkSyntax, and plain JSON to JSON.parse. A Vue file has its
 * root tags checked first, and only if they are in order does each script block take the same path
 * as a script file. Other files yield no errors.
 */
import { basename, extname } from 'node:path'
import { messageOf } from '../../../../shared/result'
import { checkSyntax } from './checkSyntax'

/** An error in a file. Only the first error of each kind is relevant. */
interface FileError {
  kind: string
  text: string
}

const scripts = new Set(['.ts', '.js', '.tsx', '.jsx', '.mjs', '.cjs', '.mts', '.cts'])
/** Matches JSON files in which comments and trailing commas are allowed. */
const settings =
  /^(?:[tj]sconfig.*\.json|(?:devcontainer|turbo|deno|biome|api-extractor)\.json|\.eslintrc(?:\.json)?|.*\.code-workspace|.*\.jsonc)$/

/** Returns errors that make a file unusable, such as syntax errors. */
export async function findFileErrors(path: string, text: string): Promise<FileError[]> {
  const extension = extname(path).toLowerCase()
  if (scripts.has(extension)) return scriptErrors(basename(path), text)
  // The pattern is needed besides the extension, because extname gives '' for .eslintrc and
  // '.jsonc' for a.jsonc.
  if (extension === '.json' || settings.test(basename(path))) return jsonErrors(path, text)
  return extension === '.vue' ? vueErrors(text) : []
}

async function scriptErrors(name: string, text: string): Promise<FileError[]> {
  const fault = await checkSyntax({ name, text, isSettings: false })
  return fault ? [{ kind: 'syntax', text: `语法错误：${fault.slice(0, 200)}` }] : []
}

async function jsonErrors(path: string, text: string): Promise<FileError[]> {
  const name = basename(path)
  if (settings.test(name) || path.includes('.vscode')) {
    const fault = await checkSyntax({ name, text, isSettings: true })
    return fault ? [{ kind: 'syntax', text: `JSON 语法错误：${fault}` }] : []
  }
  try {
    // JSON.parse rejects a leading byte order mark, so it is removed first.
    JSON.parse(text.replace(/^\uFEFF/, ''))
    return []
  } catch (error) {
    const reason = messageOf(error).slice(0, 200)
    return [
      {
        kind: 'syntax',
        text: `JSON 语法错误：${reason}（注意：JSON 只允许半角双引号，键与字符串必须用 "，且不能有尾逗号）`,
      },
    ]
  }
}

async function vueErrors(text: string): Promise<FileError[]> {
  const isUnpaired = (tag: string) => {
    const opening = new RegExp(`^<${tag}(?:\\s[^>]*)?(?<!/)>`, 'm') // not a tag such as <template src="a.html" />
    // True if just one of the two tags occurs. Opening tags count only at the start of a line;
    // tags aren't counted, so nested templates don't matter.
    return opening.test(text) !== text.includes(`</${tag}>`)
  }
  const problems = [
    !/^<(?:template|script)\b/m.test(text) &&
      '缺少 <template> 或 <script> 根标签（Vue 单文件组件至少需要其中一个）',
    ...['template', 'script', 'style'].map((tag) => isUnpaired(tag) && `<${tag}> 标签未成对闭合`),
  ].filter(Boolean)
  if (problems.length > 0) return [{ kind: 'syntax', text: `Vue 组件结构错误：${problems.join('；')}` }]
  const scripts = text.matchAll(/^(<script\b[^>]*>)([^]*?)^<\/script>/gm)
  for (const { 1: tag = '', 2: code = '', index } of scripts) {
    const language = /lang=["']?(\w+)/.exec(tag)?.[1] ?? 'js'
    const linesBefore = text.slice(0, index + tag.length).replace(/.+/g, '') // so that errors name the line in the file
    const faults = await scriptErrors(`script.${language}`, linesBefore + code)
    if (faults.length > 0) return faults
  }
  return []
}
