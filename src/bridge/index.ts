import type { HostApi, HostFacts } from '../shared/hostApi/hostApi'
import { drawDialogs } from './drawDialogs'
import { hideBrowserCommands } from './hideBrowserCommands'
import { openInTab, handleTabTasks } from './browserTab'
import { hideNotice, showNotice, showOnlyNotice } from './connectionNotice'
import { createHostApi } from './hostApi'
import { askBeforeClosing } from './askBeforeClosing'
import { keepAwake } from './keepAwake'
import { drawMenuBar } from './menuBar/drawMenuBar'
import { pathOfFile } from './pathOfFile'
import { SocketChannel, type ConnectionEvents } from './socketChannel'
import { stayOnPage } from './stayOnPage'
import style from './style.css?inline'

declare global {
  /** The operations and events that the main process offers to this page. */
  const hostApi: HostApi
  interface Window {
    hostApi?: HostApi
    /** Set before the page loads, only in the top frame of the program's own windows. */
    __quorvelBridge?: Bridge
  }
}

interface Bridge {
  key: string
  facts: HostFacts
}

/** A shorter interruption, such as a network change, is not shown. */
const shortBreakMs = 1000

const isOwnWindow = window.__quorvelBridge !== undefined
const keyPattern = /^[0-9a-f]{64}$/
const bridge = window.__quorvelBridge ?? bridgeFromAddress()
delete window.__quorvelBridge
if (bridge) connect(bridge)
// After a restart, only the key in the address's hash differs, so the browser wouldn't load the page again.
if (!isOwnWindow)
  window.addEventListener('hashchange', () => keyPattern.test(keyInAddress()) && location.reload())

function connect({ key, facts }: Bridge): void {
  const channel = new SocketChannel(`ws://${location.host}/bridge`, key, connectionEvents(key))
  const hostApi: HostApi = createHostApi(
    { ...facts, pathOfFile: (file) => pathOfFile(file, hostApi) },
    channel,
  )
  window.hostApi = hostApi
  if (!isOwnWindow) handleTabTasks(hostApi)
  const fullscreen = matchMedia('(display-mode: fullscreen)')
  const reportState = () =>
    channel.send({
      kind: 'state',
      focused: document.hasFocus(),
      fullscreen: fullscreen.matches,
      background: document.body ? getComputedStyle(document.body).backgroundColor : undefined,
    })
  for (const event of ['focus', 'blur', 'resize']) window.addEventListener(event, reportState)
  document.addEventListener('fullscreenchange', reportState)
  document.documentElement.addEventListener('mouseenter', reportState) // the window may have been moved
  reportState()
  document.addEventListener('DOMContentLoaded', () => {
    const sheet = document.createElement('style')
    sheet.textContent = style
    document.head.append(sheet)
    drawMenuBar(hostApi, (command) => channel.emit('menu.onAction', command, {}))
    drawDialogs(hostApi)
    keepAwake(hostApi)
    if (isOwnWindow) {
      stayOnPage((address) => void hostApi.preview.openExternal(address))
      hideBrowserCommands(hostApi.platform === 'darwin')
      askBeforeClosing(hostApi)
    } else {
      stayOnPage(openInTab)
    }
  })
}

/**
 * Shows connection problems in a tab, which stays open after the program has ended. The program's own windows close
 * with it.
 */
function connectionEvents(key: string): ConnectionEvents {
  let brokenSince = 0
  return {
    onOpen() {
      brokenSince = 0
      hideNotice()
    },
    onBroken() {
      brokenSince ||= Date.now()
      if (isOwnWindow || Date.now() - brokenSince < shortBreakMs) return
      const request = { headers: { 'x-bridge-key': key }, signal: AbortSignal.timeout(5000) }
      fetch('/facts', request).then(
        ({ status }) => status === 403 && showNotice('restarted'),
        () => showNotice('ended'),
      )
    },
    onOpenedElsewhere: () =>
      showNotice('openedElsewhere', { label: '在这里继续', act: () => location.reload() }),
  }
}

function keyInAddress(): string {
  return location.hash.slice(1)
}

/** Takes the key from the tab's address, removes it there, and stores it for reloads. */
function bridgeFromAddress(): Bridge | undefined {
  const key = [keyInAddress(), sessionStorage.getItem('bridgeKey') ?? ''].find((text) =>
    keyPattern.test(text),
  )
  if (!key) return void showOnlyNotice('noKey')
  const request = new XMLHttpRequest()
  request.open('GET', '/facts', false) // synchronous, because the page's first script needs the facts
  request.setRequestHeader('x-bridge-key', key)
  request.send()
  if (request.status !== 200) return void showOnlyNotice('restarted')
  sessionStorage.setItem('bridgeKey', key)
  history.replaceState(null, '', location.pathname + location.search)
  return { key, facts: JSON.parse(request.responseText) as HostFacts }
}
