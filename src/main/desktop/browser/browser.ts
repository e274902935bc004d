import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { environmentFor } from '../../base/processes/environmentFor'
import { homeFolder } from '../../base/program/appFolders'
import names from './browserNames.json'
import { PAGE_HOST } from './pageServer'
import type { WindowPlace } from '../windows/pageWindow'

/** Returns the path of an installed Chromium-based browser: Chrome, Edge or Chromium. */
export function findBrowser(environment: NodeJS.ProcessEnv = process.env): string | undefined {
  const chosen = environment.QUORVEL_BROWSER
  if (chosen) return chosen
  return candidates(environment).find((path) => existsSync(path))
}

function candidates(environment: NodeJS.ProcessEnv): string[] {
  if (process.platform === 'darwin') {
    const apps = ['Google Chrome', 'Microsoft Edge', 'Chromium']
    return ['/Applications', join(homeFolder(), 'Applications')].flatMap((folder) =>
      apps.map((app) => join(folder, `${app}.app/Contents/MacOS/${app}`)),
    )
  }
  if (process.platform === 'win32') {
    const folders = [environment.PROGRAMFILES, environment['PROGRAMFILES(X86)'], environment.LOCALAPPDATA]
    return folders
      .filter((folder) => folder !== undefined)
      .flatMap((folder) => [
        join(folder, 'Google/Chrome/Application/chrome.exe'),
        join(folder, 'Microsoft/Edge/Application/msedge.exe'),
        join(folder, 'Chromium/Application/chrome.exe'),
      ])
  }
  const folders = [...(environment.PATH ?? '/usr/bin').split(delimiter), snaps]
  return names.flatMap((name) => folders.map((folder) => join(folder, name)))
}

/** Ubuntu installs Chromium as a snap, which can't open hidden folders such as ~/.config. */
const snaps = '/snap/bin'

/** Returns a folder for the browser's files. Replaces it by another one if this browser can't open it. */
export function browserFolder(program: string, folder: string): string {
  if (!program.startsWith(snaps)) return folder
  const name = createHash('sha256').update(folder).digest('hex').slice(0, 16)
  return join(homeFolder(), 'snap/chromium/common', `quorvel-${name}`)
}

export function hasDisplay(environment: NodeJS.ProcessEnv = process.env): boolean {
  if (process.platform !== 'linux') return true
  return (
    Boolean(environment.DISPLAY || environment.WAYLAND_DISPLAY) ||
    extraArguments(environment).some(isHeadless)
  )
}

const isHeadless = (argument: string) => argument.startsWith('--headless')

/** More command-line switches for the browser, separated by spaces. Tests use them to run it headless. */
function extraArguments(environment: NodeJS.ProcessEnv = process.env): string[] {
  return (environment.QUORVEL_BROWSER_ARGS ?? '').split(' ').filter(Boolean)
}

/** Returns the background colour that the page had at the last start. */
function firstColour({ background = '' }: WindowPlace): string {
  return /^rgb\([\d, ]+\)$/.test(background) ? background : 'rgb(13, 13, 13)'
}

export function browserEnvironment(
  place: WindowPlace,
  environment = environmentFor('helper'),
): NodeJS.ProcessEnv {
  const isDark = Number(/\d+/.exec(firstColour(place))) < 128
  return {
    // Before the first page is drawn, the browser shows the colour of the desktop theme, which is usually white.
    ...(isDark && { GTK_THEME: 'Adwaita:dark' }),
    ...environment,
    ...utf8Locale(environment),
  }
}

/** Returns a UTF-8 locale if none is set. Without it, the browser on Linux can't read files with Chinese names. */
function utf8Locale({ LC_ALL, LC_CTYPE, LANG }: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  if (process.platform !== 'linux' || /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '')) return {}
  return { LC_ALL: '', LANG: LC_ALL || LANG, LC_CTYPE: 'C.UTF-8' } // LC_ALL would override the others
}

/** Features of the browser that send requests of its own. */
const reportingFeatures = ['OptimizationHints', 'NetworkTimeServiceQuerying']
const nowhere = 'http://127.0.0.1:9'

/** Returns switches that keep the browser from contacting its vendor, and disable further features. */
export const quietArguments = (...disabledFeatures: string[]): string[] => [
  '--no-first-run',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  `--component-updater=url-source=${nowhere}`,
  `--gaia-url=${nowhere}`,
  `--disable-features=${[...reportingFeatures, ...disabledFeatures].join(',')}`,
]

export function browserArguments(
  profile: string,
  port: number,
  place: WindowPlace,
  address: string,
): string[] {
  const { left, top, width, height, windowState } = place
  return [
    `--user-data-dir=${profile}`,
    `--host-resolver-rules=MAP ${PAGE_HOST} 127.0.0.1:${port}`,
    `--app=${address}`,
    '--class=Quorvel', // otherwise, docks group the window with other browser windows
    `--window-size=${width},${height}`,
    ...(left === undefined ? [] : [`--window-position=${left},${top}`]),
    ...(windowState === 'maximized' ? ['--start-maximized'] : []),
    '--test-type', // otherwise, each window shows a warning about the rule above
    ...quietArguments('Translate', 'MediaRouter'),
    '--no-default-browser-check',
    '--disable-search-engine-choice-screen',
    '--disable-background-timer-throttling', // a task continues to stream while its window is covered
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    '--autoplay-policy=no-user-gesture-required', // a reminder may sound before the user has clicked anything
    '--enable-unsafe-extension-debugging', // allows loading our extension over the pipe
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...extraArguments(),
  ]
}
