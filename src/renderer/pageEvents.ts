import { useEffect, useEffectEvent } from 'react'
import type { Workspace } from '../shared/hostApi/workspace'
import type { Unsubscribe } from '../shared/result'

/** The user's credits, as last reported by the cloud service. */
export interface CachedBalance {
  balance: number
  config?: Record<string, unknown>
  /** The time of the request. */
  at: number
}

/** Why the user should connect a model, and the initial values for the dialog. */
export interface ConnectionRequest {
  reason: string
  address?: string
  model?: string
}

/** A file that is open in the code editor, or a part of it. */
export interface EditorPart {
  /** Includes the lines of a part: "/shop/cart.ts#L3-5". */
  path: string
  name: string
  /** If undefined, the file is read from disk. */
  content?: string
}

/** A request for the selected code or the terminal's output. */
export interface EditorRequest {
  part: 'code' | 'terminal'
  /** Called synchronously if there is a selection or output. */
  give(part: EditorPart): void
}

/** Events that are dispatched on `window`, with the type of their data. */
interface WindowEvents {
  /** Shows the chat and attaches a file to the next message. */
  'ai-chat:add': EditorPart
  'ai-chat:ask-editor': EditorRequest
  /** The page has been rendered. */
  'app-ready': undefined
  'conversation:active': { conversationId: string | null }
  'credits:balance-changed': CachedBalance
  'credits:insufficient': undefined
  /** The user should connect a model or correct its connection. */
  'model:connect': ConnectionRequest | undefined
  'notifications:updated': undefined
}

/** Events that are dispatched on `document`. */
interface DocumentEvents {
  'conversation:resume': { conversationId: string }
  /** Escape was pressed anywhere. Overlays should close. */
  'global:escape': undefined
  /** Starts a conversation, in the folder if there is one. */
  'menu:file:new-chat': Workspace | undefined
  /** Shows what is new in this version. */
  'menu:help:changelog': undefined
}

type PageEvents = WindowEvents & DocumentEvents
type EventName = keyof PageEvents

const documentEvents: Record<keyof DocumentEvents, true> = {
  'conversation:resume': true,
  'global:escape': true,
  'menu:file:new-chat': true,
  'menu:help:changelog': true,
}

const targetOf = (name: EventName): EventTarget => (name in documentEvents ? document : window)

/** Sends an event between parts of the page that don't import each other. */
export function sendPageEvent<Name extends EventName>(
  name: Name,
  ...[detail]: undefined extends PageEvents[Name] ? [detail?: PageEvents[Name]] : [detail: PageEvents[Name]]
): void {
  targetOf(name).dispatchEvent(new CustomEvent(name, { detail }))
}

export function onPageEvent<Name extends EventName>(
  name: Name,
  listener: (detail: PageEvents[Name]) => void,
): Unsubscribe {
  const target = targetOf(name)
  const handleEvent = (event: Event) =>
    listener((event as CustomEvent).detail ?? (undefined as PageEvents[Name]))
  target.addEventListener(name, handleEvent)
  return () => target.removeEventListener(name, handleEvent)
}

/** Listens to an event while the component is mounted. */
export function usePageEvent<Name extends EventName>(
  name: Name,
  listener: (detail: PageEvents[Name]) => void,
): void {
  const handleEvent = useEffectEvent(listener)
  useEffect(() => onPageEvent(name, (detail) => handleEvent(detail)), [name])
}
