/*
 * Applies zoom, edit, open and fullscreen tasks with the means a web page has. `handleTabTasks`
 * subscribes once and sends each task to its branch. When the browser refuses fullscreen, a new
 * tab or the clipboard, `explain` draws a modal dialog that says what the user can do instead.
 */
import type { EditCommand, TabTask } from '../shared/hostApi/desktop'
import type { HostApi } from '../shared/hostApi/hostApi'
import { element } from './element'

/**
 * Carries out window commands in the page itself, for a tab of a browser that the program didn't start and can't
 * control.
 */
export function handleTabTasks(hostApi: HostApi): void {
  const root = document.documentElement
  hostApi.desktop.onTabTask((task: TabTask) => {
    if (task.kind === 'zoom') root.style.setProperty('zoom', String(task.factor))
    else if (task.kind === 'edit') void edit(task.command)
    else if (task.kind === 'open') openInTab(task.address)
    else
      void (task.on ? root.requestFullscreen() : document.exitFullscreen()).catch(() =>
        explain(fullscreenText),
      )
  })
}

const fullscreenText = '浏览器没有允许切换全屏，请用它自己的按键（通常是 F11）。'
const pasteText = '浏览器没有允许读取剪贴板，请用键盘粘贴（Ctrl+V 或 ⌘V）。'

export function openInTab(address: string): void {
  const opened = window.open(address, '_blank')
  // Keeps the new page from reaching this one through `window.opener`. Passing `noopener` to
  // `window.open` would make it return null, which here means a blocked tab.
  if (opened) return void (opened.opener = null)
  // Browsers block new tabs that the user hasn't just clicked for, so offer a link instead.
  const link = element('a', { href: address, target: '_blank', rel: 'noopener' }, address)
  explain('浏览器拦下了新的标签页，请点击打开：', link)
}

async function edit(command: EditCommand): Promise<void> {
  if (command !== 'paste') return void document.execCommand(command)
  try {
    document.execCommand('insertText', false, await navigator.clipboard.readText())
  } catch {
    explain(pasteText)
  }
}

function explain(text: string, ...more: Node[]): void {
  const dialog = element('dialog', { class: 'host-dialog' })
  const close = element('button', { type: 'button', class: 'primary', onclick: () => dialog.close() }, '好')
  dialog.append(element('p', { class: 'host-dialog-message' }, text, ...more), element('footer', {}, close))
  // The middle button fires `auxclick` instead of `click`, and it opens links too.
  for (const type of ['click', 'auxclick'])
    dialog.addEventListener(type, (event) => {
      if ((event.target as Element).closest('a')) dialog.close()
    })
  // Escape, the button and a followed link all lead to `close`, so the element is removed in each
  // case.
  dialog.addEventListener('close', () => dialog.remove())
  document.body.append(dialog)
  dialog.showModal()
}
