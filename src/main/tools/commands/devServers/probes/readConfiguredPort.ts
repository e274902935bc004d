/*
 * Looks for the port in the Vite configuration, then in the package scripts, then in `.env`. The
 * first source that names one wins, and only the winning digits become a number.
 */
import { join } from 'node:path'
import { readManifest, readTextOf, scriptsOf } from '../../projectFiles'

/** Returns the port that a project configures for its development server. */
export function readConfiguredPort(folder: string): number | undefined {
  const port = portOfVite(folder) ?? portOfScripts(folder) ?? portOfEnvironment(folder)
  return port === undefined ? undefined : Number(port)
}

function portOfVite(folder: string): string | undefined {
  for (const ending of ['ts', 'js', 'mjs', 'cjs']) {
    const text = readTextOf(join(folder, `vite.config.${ending}`))
    // Without a `server: {` block, the whole text is searched. With one, a port elsewhere, such as
    // `preview: { port: 4173 }`, isn't taken for it.
    const server = /\bserver\s*:\s*\{[^}]*/.exec(text)?.[0] ?? text
    const port = /\bport\s*:\s*(\d{2,5})\b/.exec(server)?.[1]
    if (port) return port
  }
  return undefined
}

function portOfScripts(folder: string): string | undefined {
  const setting = /--port\s*[=:]?\s*(\d{2,5})\b/i
  return scriptsOf(readManifest(folder))
    .map(([, script]) => setting.exec(script)?.[1])
    .find(Boolean)
}

function portOfEnvironment(folder: string): string | undefined {
  return /^PORT\s*=\s*(\d{2,5})\b/m.exec(readTextOf(join(folder, '.env')))?.[1]
}
