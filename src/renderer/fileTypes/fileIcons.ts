import { fileExtensionOf } from './fileTypes'
import { tableOf } from './tableOf'

// Icons and colours of files, chosen by name only. Keys are in lower case, extensions without the dot.

export interface FileIconStyle {
  /** The icon's name in `Icon`. */
  icon: string
  /** A CSS colour. */
  color: string
}

export interface FileBadge extends FileIconStyle {
  /** One to three characters. */
  label: string
}

const DEFAULT_FILE_ICON = 'File #8b949e'
const FOLDER_ICON = 'Folder #7ba2d0'
const FOLDER_OPEN_ICON = 'FolderOpen #9dc0e8'
const ENV_FILE_ICON = 'FileKey #f0c674'

const FILE_NAME_ICONS = tableOf({
  'Package #cb3837': 'package.json',
  'Package #7f8b99': 'package-lock.json',
  'Package #f9ad00': 'pnpm-lock.yaml',
  'Package #2188b6': 'yarn.lock',
  'FileCog #3178c6': 'tsconfig.json',
  'FileCog #f7df1e': 'jsconfig.json',
  'EyeOff #f14e32': '.gitignore',
  'GitBranch #f14e32': '.gitattributes',
  'FileCog #8b949e': '.editorconfig',
  'Settings2 #cb3837': '.npmrc',
  'FileCog #56b3b4': '.prettierrc',
  'FileCog #4b32c3': '.eslintrc',
  'FileCog #f5da55': '.babelrc',
  'Container #2496ed': 'dockerfile docker-compose.yml docker-compose.yaml',
  'Wrench #6d8086': 'makefile',
  'ScrollText #d4b483': 'license license.md',
  'BookOpen #519aba': 'readme readme.md',
  'ScrollText #8b949e': 'changelog changelog.md',
})

const EXTENSION_ICONS = tableOf({
  'FileCode #3178c6': 'ts mts cts',
  'FileCode #22d3ee': 'tsx',
  'FileCode #f7df1e': 'js mjs cjs',
  'FileCode #61dafb': 'jsx',
  'FileCode #41b883': 'vue',
  'FileCode #ff3e00': 'svelte',
  'FileCode #ff5d01': 'astro',
  'FileBraces #e3b341': 'json jsonc json5',
  'Settings2 #cb6e17': 'yaml yml',
  'Settings2 #9c4221': 'toml',
  'Settings2 #8b949e': 'ini',
  'FileKey #f0c674': 'env',
  'Code #e37933': 'xml',
  'Globe #e34c26': 'html htm',
  'Palette #42a5f5': 'css',
  'Palette #cf649a': 'scss sass',
  'Palette #2a4c8f': 'less',
  'FileText #519aba': 'md mdx',
  'FileText #8b949e': 'txt',
  'ScrollText #8b949e': 'log',
  'FileText #e5252a': 'pdf',
  'FileCode #3776ab': 'py pyi',
  'FileCode #00add8': 'go',
  'FileCode #dea584': 'rs',
  'Coffee #b07219': 'java',
  'FileCode #a97bff': 'kt kts',
  'Gem #cc342d': 'rb',
  'FileCode #8993be': 'php',
  'FileCode #178600': 'cs',
  'FileCode #599eff': 'c h',
  'FileCode #f34b7d': 'cpp cc hpp',
  'FileCode #f05138': 'swift',
  'FileCode #0175c2': 'dart',
  'FileCode #2c2d72': 'lua',
  'FileCode #c22d40': 'scala',
  'FileCode #6e4a7e': 'ex exs',
  'FileTerminal #89e051': 'sh bash zsh fish',
  'FileTerminal #012456': 'ps1',
  'Database #e38c00': 'sql db sqlite',
  'Image #ffb13b': 'svg',
  'Image #a074c4': 'png jpg jpeg gif webp ico bmp',
  'FileVideoCamera #a074c4': 'mp4',
  'FileMusic #a074c4': 'mp3',
  'Box #a074c4': 'wasm',
  'FileArchive #f0c674': 'zip tar gz rar 7z',
  'FileLock #8b949e': 'lock',
  'FileSpreadsheet #89e051': 'csv tsv',
  'FileSpreadsheet #1d6f42': 'xlsx xls',
  'FileText #2b579a': 'docx doc',
  'FileChartColumn #d24726': 'pptx ppt',
})

/** Badge texts by extension or whole file name. */
const BADGE_LABELS = tableOf({
  TS: 'ts mts cts',
  TSX: 'tsx',
  JS: 'js mjs cjs',
  JSX: 'jsx',
  '{}': 'json jsonc json5',
  '<>': 'html htm xml',
  CSS: 'css',
  SCS: 'scss',
  SAS: 'sass',
  LES: 'less',
  MD: 'md readme readme.md',
  MDX: 'mdx',
  TXT: 'txt',
  LOG: 'log',
  PDF: 'pdf',
  PY: 'py pyi',
  GO: 'go',
  RS: 'rs',
  JV: 'java',
  KT: 'kt kts',
  RB: 'rb',
  PHP: 'php',
  'C#': 'cs',
  C: 'c',
  H: 'h',
  'C++': 'cpp cc hpp',
  SW: 'swift',
  DT: 'dart',
  LUA: 'lua',
  SC: 'scala',
  EX: 'ex exs',
  SH: 'sh bash zsh fish',
  PS: 'ps1',
  SQL: 'sql',
  DB: 'db sqlite',
  SVG: 'svg',
  IMG: 'png jpg jpeg gif webp bmp',
  ICO: 'ico',
  VID: 'mp4',
  AUD: 'mp3',
  ZIP: 'zip',
  TAR: 'tar',
  GZ: 'gz',
  RAR: 'rar',
  '7Z': '7z',
  LK: 'lock',
  CSV: 'csv',
  TSV: 'tsv',
  XL: 'xlsx xls',
  DOC: 'docx doc',
  PPT: 'pptx ppt',
  YML: 'yaml yml',
  TML: 'toml',
  INI: 'ini',
  ENV: 'env',
  WA: 'wasm',
  VUE: 'vue',
  SVT: 'svelte',
  AS: 'astro',
  GIT: '.gitignore .gitattributes',
  DKR: 'dockerfile',
  MK: 'makefile',
  LIC: 'license license.md',
})

/** The icon styles that the user can choose for the file tree. */
export const FILE_ICON_THEMES = [
  { id: 'badge', label: '字母徽标（简约）', hint: '推荐' },
  { id: 'colored', label: '彩色图标', hint: '' },
  { id: 'minimal', label: '单色图标', hint: '' },
] as const

export function fileIconFor(
  name: string,
  isFolder: boolean,
  isOpen = false,
  theme = 'colored',
): FileIconStyle {
  const style = isFolder ? (isOpen ? FOLDER_OPEN_ICON : FOLDER_ICON) : styleOf(name.toLowerCase(), true)
  const { icon, color } = read(style)
  return { icon, color: theme === 'minimal' ? 'currentColor' : color }
}

/** Returns a badge of up to three characters, used instead of an icon. Folders have none. */
export function fileBadgeFor(name: string, isFolder: boolean): FileBadge | undefined {
  if (isFolder) return undefined
  const whole = name.toLowerCase()
  const extension = fileExtensionOf(name)
  const letters = extension.slice(0, 3) || (name.startsWith('.') ? name.slice(1, 4) : name.slice(0, 1)) || '?'
  const label = BADGE_LABELS.get(whole) ?? BADGE_LABELS.get(extension) ?? letters.toUpperCase()
  return { label, ...read(styleOf(whole, false)) }
}

function styleOf(name: string, knowsEnvFiles: boolean): string {
  const extension = fileExtensionOf(name)
  return (
    FILE_NAME_ICONS.get(name) ??
    FILE_NAME_ICONS.get(extension) ??
    (knowsEnvFiles && name.startsWith('.env') ? ENV_FILE_ICON : undefined) ??
    EXTENSION_ICONS.get(extension) ??
    DEFAULT_FILE_ICON
  )
}

function read(style: string): FileIconStyle {
  const [icon = '', color = ''] = style.split(' ')
  return { icon, color }
}
