// Builds the page, the bridge script in the page's head, and the main process into out/. Without `--force`, it does
// nothing when the source hasn't changed.
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = fileURLToPath(new URL('..', import.meta.url))
const stampFile = join(root, 'out/build.txt')

/** Returns whether the last build is up to date. */
export const isBuilt = () => existsSync(stampFile) && readFileSync(stampFile, 'utf8') === sourceStamp()

/** Builds if the source has changed. Returns whether it did. */
async function buildIfChanged() {
  if (isBuilt()) return false
  const stamp = sourceStamp()
  rmSync(stampFile, { force: true })
  const { build } = await import('vite')
  await Promise.all((await targets()).map((target) => build(target)))
  writeFileSync(stampFile, stamp)
  return true
}

/** Builds after every change, and calls `onBuilt(name)` after each build. */
export async function buildOnChange(onBuilt) {
  rmSync(stampFile, { force: true })
  const { build } = await import('vite')
  for (const target of await targets()) {
    const watcher = await build({ ...target, build: { ...target.build, watch: {}, minify: false } })
    watcher.on('event', (event) => event.code === 'END' && onBuilt(target.name))
  }
}

async function targets() {
  const { default: react } = await import('@vitejs/plugin-react')
  const shared = { root, configFile: false, logLevel: 'warn' }
  const page = {
    ...shared,
    name: 'page',
    root: join(root, 'src/renderer'),
    plugins: [react(), preloadInterface, editorTextsFirst],
    worker: { format: 'es' },
    define: { 'import.meta.env.BUILD_NUMBER': JSON.stringify(buildNumber()) },
    build: {
      outDir: join(root, 'out/page'),
      emptyOutDir: true,
      target: 'chrome120',
      chunkSizeWarningLimit: 8000,
      rolldownOptions: {
        output: {
          codeSplitting: {
            groups: [
              { name: 'editor-texts', test: /monaco-editor.*nls.lang/ },
              // Keep the files for the first render to three, without further ones for code that is shared with later
              // parts.
              { name: 'start', tags: ['$initial'] },
              { name: 'react', test: /node_modules[\\/](?:react|react-dom|scheduler)[\\/]/ },
              { name: 'interface', test: /renderer[\\/]mount\.tsx$/ },
            ],
          },
        },
      },
    },
  }
  const bridge = {
    ...shared,
    name: 'bridge',
    build: {
      outDir: join(root, 'out/bridge'),
      emptyOutDir: true,
      target: 'chrome120',
      lib: {
        entry: join(root, 'src/bridge/index.ts'),
        formats: ['iife'],
        name: 'quorvelBridge',
        fileName: () => 'bridge.js',
      },
    },
  }
  const entries = [
    join(root, 'src/main/index.ts'),
    ...sourceFiles().filter((file) => file.startsWith(join(root, 'src/main')) && file.endsWith('.worker.ts')),
  ]
  const main = {
    ...shared,
    name: 'main',
    ssr: { noExternal: loadedAtStart },
    build: {
      ssr: true,
      outDir: join(root, 'out/main'),
      emptyOutDir: true,
      target: 'node20',
      rolldownOptions: {
        input: Object.fromEntries(entries.map((file) => [basename(file, '.ts'), file])),
        output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
      },
    },
  }
  return [page, bridge, main]
}

/** Returns the local time as a build number, such as 2026.0518.1125. */
function buildNumber() {
  const now = new Date()
  const two = (part) => String(part).padStart(2, '0')
  const day = two(now.getMonth() + 1) + two(now.getDate())
  return `${now.getFullYear()}.${day}.${two(now.getHours())}${two(now.getMinutes())}`
}

/** Packages that the main process loads at every start. Bundling them makes loading twice as fast. */
const loadedAtStart = ['jszip', 'unbash', 'undici', 'ws', 'yaml', 'zod']

/** The two files that the first render needs. They are loaded in parallel. */
const firstRenderChunks = new Set(['interface', 'react'])

/** Loads the code editor's translations before its first part, because the editor reads them while it loads. */
const editorTextsFirst = {
  name: 'editor-texts-first',
  transform: {
    filter: { id: /monaco-editor.*[\\/]vs[\\/]nls\.js$/ },
    handler: (code) => `import './nls/lang/zh-cn.js'\n${code}`,
  },
}

/** Adds preload links to the page's head, so that these files are requested before any script has run. */
const preloadInterface = {
  name: 'interface-ahead',
  transformIndexHtml: {
    order: 'post',
    handler: (_html, { bundle }) =>
      Object.values(bundle ?? {})
        .filter(({ type, name }) => type === 'chunk' && firstRenderChunks.has(name))
        .map(({ fileName }) => ({
          tag: 'link',
          attrs: { rel: 'modulepreload', crossorigin: true, href: `/${fileName}` },
          injectTo: 'head-prepend',
        })),
  },
}

function sourceStamp() {
  const hash = createHash('sha256')
  for (const file of [...sourceFiles(), join(root, 'package-lock.json'), fileURLToPath(import.meta.url)]) {
    const { mtimeMs, size } = statSync(file)
    hash.update(`${file} ${mtimeMs} ${size}\n`)
  }
  return hash.digest('hex')
}

function sourceFiles() {
  return readdirSync(join(root, 'src'), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && !/\.test\.tsx?$/.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name))
    .sort()
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  process.on('disconnect', () => process.exit(1)) // the caller was killed; the next one builds again
  process.channel?.unref()
  if (process.argv.includes('--force')) rmSync(stampFile, { force: true })
  console.log((await buildIfChanged()) ? 'Built.' : 'Nothing has changed.')
}
