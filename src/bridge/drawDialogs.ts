/*
 * Shows requests from the main process as modal dialogs and sends the answers back. Requests come
 * from an event and from a list fetched at the start; both go through `draw`, and `open`, keyed by
 * request id, holds the dialogs on display. The request's kind decides what fills the dialog, and
 * each filler reports through the same `answer` callback: a button's index, a text, a path, or
 * null for a cancel.
 */
import type { DialogRequest } from '../shared/hostApi/desktop'
import type { HostApi } from '../shared/hostApi/hostApi'
import { element } from './element'
import { FileDialog } from './fileDialog'

type Answer = (answer: string | number | null) => void

/** Draws the file dialogs and message boxes that the main process requests. */
export function drawDialogs(hostApi: HostApi): void {
  const open = new Map<number, HTMLDialogElement>()
  const draw = (request: DialogRequest) => {
    if (open.has(request.id)) return
    const dialog = element('dialog', { class: 'host-dialog', 'aria-label': request.title })
    const answer: Answer = (value) => {
      // Deleting the entry first makes the answer single: a second call finds nothing to delete
      // and returns.
      if (!open.delete(request.id)) return
      dialog.close()
      dialog.remove()
      void hostApi.desktop.answerDialog(request.id, value)
    }
    dialog.addEventListener('cancel', () => answer(null))
    dialog.append(element('h2', {}, request.title))
    if (request.message) dialog.append(element('p', { class: 'host-dialog-message' }, request.message))
    open.set(request.id, dialog)
    document.body.append(dialog)
    if (request.kind === 'message') fillMessage(dialog, request, answer)
    else if (request.kind === 'text') fillQuestion(dialog, request, answer)
    else void new FileDialog(dialog, request, answer, hostApi.desktop).open()
    dialog.showModal()
  }
  // Subscribed before the list is fetched, so that a request made in between isn't missed. If it
  // arrives both ways, the check in `draw` ignores the second while the first is open.
  hostApi.desktop.onDialog(draw)
  void hostApi.desktop.getDialogs().then((requests) => requests.forEach(draw))
  hostApi.desktop.onDialogWithdrawn(({ id }) => {
    // The main process no longer wants an answer, so none is sent. An unknown id does nothing.
    open.get(id)?.remove()
    open.delete(id)
  })
}

function fillMessage(
  dialog: HTMLElement,
  request: DialogRequest & { kind: 'message' },
  answer: Answer,
): void {
  if (request.detail) dialog.append(element('p', { class: 'host-dialog-message' }, request.detail))
  const buttons = request.buttons.map((label, index) =>
    element(
      'button',
      { type: 'button', class: index === 0 ? 'primary' : '', onclick: () => answer(index) },
      label,
    ),
  )
  // Labels A, B, C are appended as C, B, A, which puts the primary button last. Each handler
  // already holds its index, so the answer still follows the request's order.
  dialog.append(element('footer', {}, ...buttons.toReversed()))
  // `draw` calls `showModal` after this, which focuses the button marked here.
  if (buttons[0]) buttons[0].autofocus = true
}

/** Asks for one line of text. */
function fillQuestion(dialog: HTMLElement, request: DialogRequest & { kind: 'text' }, answer: Answer): void {
  if (request.detail) dialog.append(element('p', { class: 'host-dialog-message' }, request.detail))
  const field = element('input', { 'aria-label': request.title, value: request.initial })
  const form = element(
    'form',
    {
      onsubmit: (event: Event) => {
        // Submitting would otherwise load a new page. Enter in the field and the submit button
        // both arrive here.
        event.preventDefault()
        answer(field.value)
      },
    },
    field,
    element(
      'footer',
      {},
      element('button', { type: 'button', onclick: () => answer(null) }, '取消'),
      element('button', { type: 'submit', class: 'primary' }, '确定'),
    ),
  )
  dialog.append(form)
  field.autofocus = true
}
