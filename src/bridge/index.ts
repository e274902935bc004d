import type { HostApi, HostFacts } from '../shared/hostApi/hostApi'
import { drawDialogs } from './dialogs'
import { hideBrowserCommands } from './browserCommands'
import { createHostApi } from './hostApi'
import { keepAwake } from './keepAwake'
import { drawMenuBar } from './menuBar'
import { SocketChannel } from './socketChannel'
import { stayOnPage } from './stayOnPage'
import style from './style.css?inline'

declare global {
  /** What the main process offers this page. */
  const hostApi: HostApi
  interface Window {
    hostApi?: HostApi
    /** Put in place before the page loads, in the program's own top frame only. */
    __quorvelBridge?: Bridge
  }
}

interface Bridge {
  key: string
  facts: HostFacts
}

const isOwnWindow = window.__quorvelBridge !== undefined
const bridge = window.__quorvelBridge ?? bridgeFromAddress()
delete window.__quorvelBridge
if (bridge) connect(bridge)

function connect({ key, facts }: Bridge): void {
  const leave = () => document.body.replaceChildren('Quorvel 已在另一个页面中打开。')
  const channel = new SocketChannel(`ws://${location.host}/bridge`, key, leave)
  const hostApi = createHostApi(facts, channel)
  window.hostApi = hostApi
  const fullscreen = matchMedia('(display-mode: fullscreen)')
  const reportState = () =>
    channel.send({
      kind: 'state',
      focused: document.hasFocus(),
      fullscreen: fullscreen.matches,
      background: document.body ? getComputedStyle(document.body).backgroundColor : undefined,
    })
  for (const event of ['focus', 'blur', 'resize']) window.addEventListener(event, reportState)
  document.documentElement.addEventListener('mouseenter', reportState) // the window may have been moved
  reportState()
  document.addEventListener('DOMContentLoaded', () => {
    const sheet = document.createElement('style')
    sheet.textContent = style
    document.head.append(sheet)
    drawMenuBar(hostApi)
    drawDialogs(hostApi)
    stayOnPage(hostApi)
    keepAwake(hostApi)
    if (isOwnWindow) hideBrowserCommands(hostApi.platform === 'darwin')
  })
}

/** On a machine without a display the key comes in the address; it is taken out of it and kept for reloads. */
function bridgeFromAddress(): Bridge | undefined {
  const key = location.hash.slice(1) || sessionStorage.getItem('bridgeKey')
  if (!key || !/^[0-9a-f]{64}$/.test(key)) return undefined
  const request = new XMLHttpRequest()
  request.open('GET', '/facts', false) // the page's first script needs the answer
  request.setRequestHeader('x-bridge-key', key)
  request.send()
  if (request.status !== 200) return undefined
  sessionStorage.setItem('bridgeKey', key)
  history.replaceState(null, '', location.pathname + location.search)
  return { key, facts: JSON.parse(request.responseText) as HostFacts }
}
