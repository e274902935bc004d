import { extname, join } from 'node:path'
import { agentFileSchema } from '../../../shared/agentFiles/agentFileSchema'
import type { LspServerConfig } from '../../../shared/hostApi/lsp'
import { getAppRoot } from '../../base/program/appFolders'

/** The supported servers. If several support a language, the first one is used. */
export const BUILTIN_LSP_SERVERS: readonly LspServerConfig[] = [
  {
    id: 'typescript-language-server',
    language: 'typescript',
    extensions: ['.ts', '.tsx', '.js', '.jsx', '.mts', '.cts', '.mjs', '.cjs'],
    command: 'typescript-language-server',
    args: ['--stdio'],
    initOptions: {
      disableAutomaticTypingAcquisition: true, // otherwise, it downloads packages without asking
      tsserver: { useSyntaxServer: 'never' }, // it knows only open files, so renames would miss others
    },
  },
  {
    id: 'pyright',
    language: 'python',
    extensions: ['.py', '.pyw'],
    command: 'pyright-langserver',
    npmPackage: 'pyright',
    args: ['--stdio'],
  },
  { id: 'rust-analyzer', language: 'rust', extensions: ['.rs'], command: 'rust-analyzer', args: [] },
  { id: 'gopls', language: 'go', extensions: ['.go'], command: 'gopls', args: ['serve'] },
  { id: 'pylsp', language: 'python', extensions: ['.py', '.pyw'], command: 'pylsp', args: [] },
  {
    id: 'clangd',
    language: 'cpp',
    extensions: ['.c', '.cpp', '.cc', '.cxx', '.h', '.hpp'],
    command: 'clangd',
    args: ['--background-index'],
  },
  {
    id: 'bash-language-server',
    language: 'shell',
    extensions: ['.sh', '.bash', '.zsh'],
    command: 'bash-language-server',
    npmPackage: 'bash-language-server',
    args: ['start'],
  },
  {
    id: 'yaml-language-server',
    language: 'yaml',
    extensions: ['.yaml', '.yml', '.vesk'],
    command: 'yaml-language-server',
    args: ['--stdio'],
    initOptions: {
      schemas: [{ fileMatch: ['*.vesk'], uri: 'inmemory://schema/vesk-agent.json', schema: agentFileSchema }],
    },
  },
  {
    id: 'lua-language-server',
    language: 'lua',
    extensions: ['.lua'],
    command: 'lua-language-server',
    args: [],
  },
]

/** Servers that only read a project. */
const onlyReading = ['yaml-language-server', 'bash-language-server', 'clangd']

/**
 * Returns the settings with which a server runs no program of a project. Returns undefined if it always would, such as the
 * project's own Python.
 */
export function configWithoutPrograms(config: LspServerConfig): LspServerConfig | undefined {
  if (onlyReading.includes(config.id)) return config
  if (config.id !== 'typescript-language-server') return undefined
  const { initOptions } = config
  const path = join(getAppRoot() ?? '', 'node_modules', 'typescript', 'lib', 'tsserver.js')
  const tsserver = { ...(initOptions?.tsserver as object), path } // otherwise, it uses the project's own TypeScript
  return { ...config, initOptions: { ...initOptions, tsserver } }
}

export function serverConfigForLanguage(language: string): LspServerConfig | undefined {
  return BUILTIN_LSP_SERVERS.find((config) => config.language === language)
}

/** Accepts extensions such as "ts" and ".TS" for ".ts". */
export function serverConfigForExtension(extension: string): LspServerConfig | undefined {
  const wanted = `.${extension.toLowerCase().replace(/^\./, '')}`
  return BUILTIN_LSP_SERVERS.find(({ extensions }) => extensions.includes(wanted))
}

/** The language ids of file types for which they differ from the language of the server. */
const documentLanguages: Readonly<Record<string, string>> = {
  '.tsx': 'typescriptreact',
  '.js': 'javascript',
  '.mjs': 'javascript',
  '.cjs': 'javascript',
  '.jsx': 'javascriptreact',
  '.c': 'c',
  '.sh': 'shellscript',
  '.bash': 'shellscript',
  '.zsh': 'shellscript',
}

export function documentLanguageOf(path: string, { language }: LspServerConfig): string {
  return documentLanguages[extname(path).toLowerCase()] ?? language
}
