/*
 * Judges whether a goal asks for a new project, and looks at a folder to see what is already
 * there. The goal is judged by patterns alone, without touching the disk.
 * workspaceHasExistingProject answers with yes or no, while exploreWorkspace gathers file trees,
 * package facts and the beginnings of key files into one text. Parts that are missing or cannot be
 * read are left out instead of failing the whole.
 */
import { stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { listFolder } from '../../workspace/files/listFolder'
import { readBeginning } from '../../workspace/files/readBeginning'
import { readText } from '../../workspace/files/readText'

const project = '(?:项目|工程|小程序|应用|程序|网站|系统|平台|工具|app)'
const making = '(?:创建|新建|搭建|初始化|生成|建立|构建|开发|写|做|搞|建)'
const changing = `(?:${making}|添加|增加|新增|加|修改|改|实现|优化|重构|扩展|接入|修复|完善)`
const code = `(?:${project}|代码|仓库|文件夹|目录)`

const asksForNew = new RegExp(
  `(?:创建|新建|搭建|初始化|从零|从头|写一?个|做一?个|开发一?个|搞一?个|生成|建立一个|建一个|构建一个).{0,30}${project}`,
  'is',
)
/**
 * In 启动刚才创建的那个项目 the pattern runs from 刚 over 创建 and 的那个 to 项目, which overrules the match of 创建 in
 * asksForNew.
 */
const namesOneJustMade = new RegExp(
  `(?:刚|最近|上次|之前|已).{0,8}${making}过?的?\\s*(?:这个|那个)?\\s*${project}`,
  'is',
)
/**
 * 基于现有代码生成一个管理系统 matches through 基于, 现有, 代码 and 生成: what is to be made grows out of existing code.
 */
const buildsOnExisting = new RegExp(
  `(?:在|基于|参照|仿照|给|为|针对|借助|沿用).{0,15}(?:本项目|(?:现有|已有|这个|那个|当前|原).{0,8}${code}).{0,10}${changing}`,
  'is',
)

/** Whether a goal wants a project made from nothing. */
export function isNewProjectGoal(goal: string): boolean {
  const text = goal.trim()
  return asksForNew.test(text) && !namesOneJustMade.test(text) && !buildsOnExisting.test(text)
}

export async function workspaceHasExistingProject(folder: string): Promise<boolean> {
  // Must come before the joins: with an empty folder, join would give the bare name package.json,
  // which would be looked up in the process's current directory.
  if (!(await isFolder(folder))) return false
  return (await exists(join(folder, 'package.json'))) || (await exists(join(folder, 'src')))
}

const KEY_FILES = [
  'README.md',
  'index.html',
  'vite.config.ts',
  'vite.config.js',
  'tsconfig.json',
  'pyproject.toml',
  'requirements.txt',
  'go.mod',
  'Cargo.toml',
  'pom.xml',
]
const KEY_FILE_CHARS = 1500
const MAX_ENTRIES = 60

/** What a folder holds, in short; empty when there is no such folder. */
export async function exploreWorkspace(folder: string): Promise<string> {
  if (!(await isFolder(folder))) return ''
  // The first three results are taken by position and the rest line up with KEY_FILES by index,
  // which the headings below rely on. A new lookup belongs before the spread, with its own name on
  // the left.
  const [tree, facts, source, ...files] = await Promise.all([
    treeOf(folder),
    packageFacts(folder),
    treeOf(join(folder, 'src')),
    ...KEY_FILES.map((name) => readBeginning(join(folder, name), KEY_FILE_CHARS)),
  ])
  const sections = [
    tree && `目录结构：\n${tree}`,
    facts && `package.json：\n${facts}`,
    source && `src 目录：\n${source}`,
    ...files.map((text, index) => text.trim() && `--- ${KEY_FILES[index]} ---\n${text.trim()}`),
  ]
  return sections.filter(Boolean).join('\n\n')
}

async function treeOf(folder: string): Promise<string> {
  const isHidden = (path: string) => basename(path).startsWith('.')
  try {
    const list = await listFolder({ folder, depth: 2, limit: MAX_ENTRIES, ignored: isHidden })
    // With 75 items found and 60 listed, the note gives 75 as the total.
    const more = list.total > list.entries.length ? `\n（共 ${list.total} 项，仅列前 ${MAX_ENTRIES} 项）` : ''
    return list.entries.join('\n') + more
  } catch {
    return '' // no such folder, or one that may not be read
  }
}

async function packageFacts(folder: string): Promise<string> {
  try {
    const facts = JSON.parse((await readText(join(folder, 'package.json'))).content) as Record<
      string,
      unknown
    >
    return ['name', 'type', 'main', 'scripts', 'dependencies', 'devDependencies']
      .filter((field) => facts[field] !== undefined)
      .map((field) => `${field}: ${JSON.stringify(facts[field])}`)
      .join('\n')
  } catch {
    return '' // none, or a broken one, which the summary need not explain
  }
}

async function isFolder(path: string): Promise<boolean> {
  return path !== '' && (await stat(path).catch(() => undefined))?.isDirectory() === true
}

async function exists(path: string): Promise<boolean> {
  return (await stat(path).catch(() => undefined)) !== undefined
}
