import { useEffect, useEffectEvent } from 'react'
import type { Workspace } from '../shared/hostApi/workspace'
import type { Unsubscribe } from '../shared/result'

/** The user's credits, as the cloud service last told them. */
export interface CachedBalance {
  balance: number
  config?: Record<string, unknown>
  /** When it was fetched. */
  at: number
}

/** Why a model is to be connected, in a sentence, and where to begin. */
export interface ConnectionWish {
  reason: string
  address?: string
  model?: string
}

/** A file that is open in the code editor, or a part of it, as it reads there. */
export interface EditorPart {
  /** With the lines of a part: "/shop/cart.ts#L3-5". */
  path: string
  name: string
  /** Without it the file is read. */
  content?: string
}

/** A wish for what the user has marked in the code editor, or for what its terminal has printed. */
export interface EditorWish {
  part: 'code' | 'terminal'
  /** Called at once, if there is such a thing. */
  give(part: EditorPart): void
}

/** Heard on the window, each with what it carries. */
interface WindowEvents {
  /** Comes to the front of the chat, for the next message. */
  'ai-chat:add': EditorPart
  'ai-chat:ask-editor': EditorWish
  /** The page is on screen. */
  'app-ready': undefined
  'conversation:active': { conversationId: string | null }
  'credits:balance-changed': CachedBalance
  'credits:insufficient': undefined
  /** A model wants connecting, or its connection mending. */
  'model:connect': ConnectionWish | undefined
  'notifications:updated': undefined
}

/** Heard on the document. */
interface DocumentEvents {
  'conversation:resume': { conversationId: string }
  /** Escape was pressed, wherever the focus is: what lies over the page closes. */
  'global:escape': undefined
  /** In the folder, if there is one. */
  'menu:file:new-chat': Workspace | undefined
  /** What is new in this version. */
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

/** For parts of the page that do not know each other. Whoever sends one gets no answer. */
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
  const hear = (event: Event) => listener((event as CustomEvent).detail ?? (undefined as PageEvents[Name]))
  target.addEventListener(name, hear)
  return () => target.removeEventListener(name, hear)
}

/** Listens for as long as the component is shown. */
export function usePageEvent<Name extends EventName>(
  name: Name,
  listener: (detail: PageEvents[Name]) => void,
): void {
  const hear = useEffectEvent(listener)
  useEffect(() => onPageEvent(name, (detail) => hear(detail)), [name])
}
