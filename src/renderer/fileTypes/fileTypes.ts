import { tableOf } from './tableOf'

// File types, recognised by name only. Keys are in lower case, extensions without the dot.

const SPECIAL_FILE_NAMES = tableOf({
  dockerfile: 'dockerfile',
  makefile: 'makefile',
  ruby: 'gemfile rakefile vagrantfile',
  ignore: '.gitignore .dockerignore',
  dotenv: '.env',
  jsonc: 'tsconfig.json jsconfig.json launch.json', // the programs that read these files allow comments
})

const LANGUAGE_BY_FILE_NAME = tableOf({
  typescript: 'ts mts cts',
  typescriptreact: 'tsx',
  javascript: 'js mjs cjs',
  javascriptreact: 'jsx',
  json: 'json',
  jsonc: 'jsonc',
  html: 'html htm',
  css: 'css',
  scss: 'scss',
  less: 'less',
  sass: 'sass',
  stylus: 'styl',
  markdown: 'md mdx markdown',
  python: 'py pyw pyi',
  go: 'go',
  java: 'java',
  ruby: 'rb',
  php: 'php',
  rust: 'rs',
  swift: 'swift',
  kotlin: 'kt kts',
  c: 'c h',
  cpp: 'cpp cc cxx hpp',
  csharp: 'cs',
  fsharp: 'fs',
  vb: 'vb',
  lua: 'lua',
  r: 'r',
  dart: 'dart',
  scala: 'scala',
  yaml: 'yaml yml',
  vesk: 'vesk',
  xml: 'xml xsd xsl svg',
  sql: 'sql',
  graphql: 'graphql gql',
  shell: 'sh bash zsh fish',
  powershell: 'ps1',
  bat: 'bat cmd',
  ini: 'toml ini cfg conf properties',
  plaintext: 'txt text',
  log: 'log',
  csv: 'csv',
  vue: 'vue',
  svelte: 'svelte',
  prisma: 'prisma',
  protobuf: 'proto',
  terraform: 'tf hcl',
  dockerfile: 'dockerfile',
})

const IMAGE_EXTENSIONS = new Set('png jpg jpeg gif webp bmp ico avif apng'.split(' '))

/** Office documents. */
const DOCUMENT_EXTENSIONS = new Set('doc docx xls xlsx ppt pptx odt ods odp rtf pages numbers key'.split(' '))

/** Other files that can't be opened as text. */
const BINARY_EXTENSIONS = new Set(
  `pdf zip rar 7z tar gz bz2 xz asar dmg pkg iso exe dll so dylib bin dat db sqlite sqlite3 ldb class jar wasm node
   woff woff2 ttf otf eot mp3 wav flac aac ogg mp4 mov avi mkv webm psd ai sketch fig`.split(/\s+/),
)

const MIME_TYPES = tableOf({
  'image/png': 'png',
  'image/jpeg': 'jpg jpeg',
  'image/gif': 'gif',
  'image/webp': 'webp',
  'image/bmp': 'bmp',
  'image/x-icon': 'ico',
  'image/avif': 'avif',
  'image/apng': 'apng',
  'image/svg+xml': 'svg',
  'application/pdf': 'pdf',
})

export type FileKind = 'image' | 'binary' | 'text'

/** Returns the last segment of a Windows or POSIX path. */
export const fileNameOf = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path

/** Returns the extension in lower case; "" if the name has no dot, or only one at its start or end. */
export function fileExtensionOf(name: string): string {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : ''
}

/** Returns Monaco's language id for a file. A name without a dot is looked up as an extension. */
export function languageForFileName(name: string): string {
  const whole = name.toLowerCase()
  const ending = whole.slice(whole.lastIndexOf('.') + 1)
  return SPECIAL_FILE_NAMES.get(whole) ?? LANGUAGE_BY_FILE_NAME.get(ending) ?? 'plaintext'
}

export function fileKindForName(name: string): FileKind {
  const extension = fileExtensionOf(name)
  if (IMAGE_EXTENSIONS.has(extension)) return 'image'
  return DOCUMENT_EXTENSIONS.has(extension) || BINARY_EXTENSIONS.has(extension) ? 'binary' : 'text'
}

export const isWebPageFile = (name: string): boolean => /\.html?$/i.test(name)

export const isDocumentFile = (name: string): boolean => DOCUMENT_EXTENSIONS.has(fileExtensionOf(name))

export const mimeTypeForName = (name: string): string =>
  MIME_TYPES.get(fileExtensionOf(name)) ?? 'application/octet-stream'
