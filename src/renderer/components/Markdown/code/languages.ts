/*
 * Maps the tags of code blocks to functions that import Shiki grammars. An import runs only when
 * its function is called, so a grammar costs nothing until a block needs it, and later calls get
 * the module that is already loaded. Tags are looked up as they are, and ColouredLines lowers
 * their case before, so the keys must be in lower case. A tag without an entry gets no colours.
 */
import type { LanguageRegistration } from '@shikijs/core'

/**
 * The default export is an array, because a language can bring along the grammars it embeds. The
 * worker loads the whole array.
 */
type Load = () => Promise<{ default: LanguageRegistration[] }>

/**
 * Serves `h` too, since a header may contain C++, while `c` has its own grammar.
 */
const cpp: Load = () => import('@shikijs/langs-precompiled/cpp')
const csharp: Load = () => import('@shikijs/langs-precompiled/csharp')
const docker: Load = () => import('@shikijs/langs-precompiled/docker')
const javascript: Load = () => import('@shikijs/langs-precompiled/javascript')
const kotlin: Load = () => import('@shikijs/langs-precompiled/kotlin')
const make: Load = () => import('@shikijs/langs-precompiled/make')
const markdown: Load = () => import('@shikijs/langs-precompiled/markdown')
const python: Load = () => import('@shikijs/langs-precompiled/python')
const ruby: Load = () => import('@shikijs/langs-precompiled/ruby')
const rust: Load = () => import('@shikijs/langs-precompiled/rust')
/**
 * One grammar for four tags: `bash`, `sh`, `shell` and `zsh`.
 */
const shell: Load = () => import('@shikijs/langs-precompiled/shellscript')
const typescript: Load = () => import('@shikijs/langs-precompiled/typescript')
const yaml: Load = () => import('@shikijs/langs-precompiled/yaml')

/** The languages with syntax colours, by the tags of code blocks. */
export const languages: Record<string, Load> = {
  bash: shell,
  sh: shell,
  shell,
  zsh: shell,
  // For terminal sessions, in which commands after a prompt are mixed with their output, unlike
  // the scripts above.
  console: () => import('@shikijs/langs-precompiled/shellsession'),
  c: () => import('@shikijs/langs-precompiled/c'),
  h: cpp,
  cpp,
  'c++': cpp,
  cs: csharp,
  csharp,
  'c#': csharp,
  css: () => import('@shikijs/langs-precompiled/css'),
  dart: () => import('@shikijs/langs-precompiled/dart'),
  diff: () => import('@shikijs/langs-precompiled/diff'),
  docker,
  dockerfile: docker,
  go: () => import('@shikijs/langs-precompiled/go'),
  graphql: () => import('@shikijs/langs-precompiled/graphql'),
  html: () => import('@shikijs/langs-precompiled/html'),
  ini: () => import('@shikijs/langs-precompiled/ini'),
  java: () => import('@shikijs/langs-precompiled/java'),
  javascript,
  js: javascript,
  mjs: javascript,
  json: () => import('@shikijs/langs-precompiled/json'),
  // JSON with comments, which plain JSON doesn't allow.
  jsonc: () => import('@shikijs/langs-precompiled/jsonc'),
  jsx: () => import('@shikijs/langs-precompiled/jsx'),
  kotlin,
  kt: kotlin,
  less: () => import('@shikijs/langs-precompiled/less'),
  lua: () => import('@shikijs/langs-precompiled/lua'),
  make,
  makefile: make,
  markdown,
  md: markdown,
  nginx: () => import('@shikijs/langs-precompiled/nginx'),
  php: () => import('@shikijs/langs-precompiled/php'),
  powershell: () => import('@shikijs/langs-precompiled/powershell'),
  // The same module as for `powershell`, so it isn't loaded twice.
  ps1: () => import('@shikijs/langs-precompiled/powershell'),
  py: python,
  python,
  r: () => import('@shikijs/langs-precompiled/r'),
  rb: ruby,
  ruby,
  rs: rust,
  rust,
  scala: () => import('@shikijs/langs-precompiled/scala'),
  scss: () => import('@shikijs/langs-precompiled/scss'),
  sql: () => import('@shikijs/langs-precompiled/sql'),
  svelte: () => import('@shikijs/langs-precompiled/svelte'),
  swift: () => import('@shikijs/langs-precompiled/swift'),
  toml: () => import('@shikijs/langs-precompiled/toml'),
  ts: typescript,
  typescript,
  // Separate from `ts`, because angle brackets can start an element here, where plain TypeScript
  // would read a type assertion.
  tsx: () => import('@shikijs/langs-precompiled/tsx'),
  vue: () => import('@shikijs/langs-precompiled/vue'),
  xml: () => import('@shikijs/langs-precompiled/xml'),
  yaml,
  yml: yaml,
}
