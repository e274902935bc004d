import type { HostApi, HostFacts } from '../shared/hostApi/hostApi'
import { createHostApi } from './hostApi'
import { SocketChannel } from './socketChannel'

declare global {
  /** What the main process offers this page. */
  const hostApi: HostApi
  interface Window {
    hostApi?: HostApi
    /** Put in place before the page loads, in the program's own top frame only. */
    __quorvelBridge?: { key: string; facts: HostFacts }
  }
}

const given = window.__quorvelBridge
if (given) {
  delete window.__quorvelBridge
  const channel = new SocketChannel(`ws://${location.host}/bridge`, given.key)
  window.hostApi = createHostApi(given.facts, channel)
  const reportState = () =>
    channel.send({
      kind: 'state',
      focused: document.hasFocus(),
      fullscreen: window.innerHeight >= screen.height,
    })
  for (const event of ['focus', 'blur', 'resize']) window.addEventListener(event, reportState)
  reportState()
}
