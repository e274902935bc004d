import { element } from './element'
import style from './style.css?inline'

export const notices = {
  noKey: {
    title: '请用完整的地址打开 Quorvel',
    text: '这个地址缺少 # 后面的部分。请把 Quorvel 启动时显示的整个地址粘贴到地址栏。',
  },
  restarted: {
    title: 'Quorvel 已经重新启动',
    text: '这个页面属于上一次启动。请把它这次启动时显示的地址粘贴到地址栏，就能继续。',
  },
  ended: {
    title: '与 Quorvel 的连接断开了',
    text: '它可能已经退出。重新启动它，再把它显示的新地址粘贴到地址栏，就能继续。\n如果只是网络中断，恢复后这里会自动继续。',
  },
  openedElsewhere: { title: 'Quorvel 已在另一个页面中打开', text: '同一时间只能在一个页面里使用它。' },
}

let shown: HTMLDialogElement | undefined

/** Shows a notice over the whole page, which can't work without the program. */
export function showNotice(kind: keyof typeof notices, button?: { label: string; act(): void }): void {
  if (shown?.dataset.kind === kind) return
  hideNotice()
  const { title, text } = notices[kind]
  shown = element('dialog', { class: 'host-dialog', 'data-kind': kind, 'aria-label': title })
  shown.append(element('h2', {}, title), element('p', { class: 'host-dialog-message' }, text))
  if (button) {
    const { label, act } = button
    shown.append(
      element('footer', {}, element('button', { type: 'button', class: 'primary', onclick: act }, label)),
    )
  }
  shown.addEventListener('cancel', (event) => event.preventDefault())
  document.body.append(shown)
  shown.showModal()
}

export function hideNotice(): void {
  shown?.remove()
  shown = undefined
}

/** Shows a notice instead of the page. The rest of the page becomes hidden text, so none of its scripts run. */
export function showOnlyNotice(kind: keyof typeof notices): void {
  document.write('<title>Quorvel</title><body style="background:#0d0d0d"><plaintext hidden>')
  document.head.append(element('style', {}, style))
  showNotice(kind)
}
