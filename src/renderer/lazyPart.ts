import { lazy, type ComponentType } from 'react'
import { onPageEvent } from './pageEvents'

const firstView = new Promise<void>((isShown) => onPageEvent('app-ready', () => isShown()))

/** A part that the first view lacks: loaded once the page has nothing to do, and at the latest when it is first drawn. */
export function lazyPart<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  void firstView.then(() => requestIdleCallback(() => void load().catch(() => {})))
  return lazy(async () => ({ default: await load() }))
}
