/*
 * Hooks that bring signals from outside React, such as host callbacks, notifications and key
 * presses, into component state, toasts or page events. Subscriptions are made in effects with
 * empty dependency lists, and what the subscribing call returns becomes the effect's cleanup.
 */
import { useEffect, useState } from 'react'
import type { McpServerStatus } from '../../../shared/hostApi/mcp'
import { sendPageEvent } from '../../pageEvents'
import { subscribeNotifications } from '../../services/notificationsClient'
import { getSetting } from '../../storage/settingsDb'
import { showToast } from '../controls/overlays/Toast'

/**
 * False until the host has answered, and for good where there is no `hostApi`.
 */
export function useFullscreen(): boolean {
  const [isFullscreen, setFullscreen] = useState(false)
  useEffect(() => {
    void window.hostApi?.window.isFullscreen().then(setFullscreen)
    return window.hostApi?.window.onFullscreenChange(setFullscreen)
  }, [])
  return isFullscreen
}

export function useNotifications(): void {
  useEffect(
    () =>
      subscribeNotifications(({ title }) => {
        sendPageEvent('notifications:updated')
        // Only a stored '0' silences the toast, so it also shows when the setting was never saved.
        // The page event goes out either way.
        if (getSetting('notifyEnabled') !== '0') showToast(`🔔 ${title}`)
      }),
    [],
  )
}

/**
 * Shows a message when the MCP servers were loaded again, and at the start if some could not be connected.
 */
export function useMcpNews(): void {
  useEffect(() => {
    const { mcp } = window.hostApi ?? {}
    void mcp?.status().then(({ servers, error }) => {
      // A general error replaces the list of servers. Without problems the join gives '', and no
      // toast appears.
      const problems = error ?? problemsOf(servers).join('\n')
      if (problems) showToast(problems)
    })
    return mcp?.onReloaded(({ servers, toolCount, error }) =>
      showToast(error ?? [`MCP 服务器已更新，共 ${toolCount} 个工具`, ...problemsOf(servers)].join('\n')),
    )
  }, [])
}

const problemsOf = (servers: McpServerStatus[]): string[] =>
  servers.flatMap(({ name, enabled, error, hiddenTools = [] }) => {
    // `flatMap` takes a string as one line and an empty array as none.
    if (!enabled) return `无法连接 ${name}：${error}`
    if (hiddenTools.length === 0) return []
    // With 7 hidden tools the message gives the count 7, names the first five and ends in “等”.
    return `${name} 有 ${hiddenTools.length} 个工具用不了，因为前面的服务器有同名的：${hiddenTools.slice(0, 5).join('、')}${hiddenTools.length > 5 ? ' 等' : ''}`
  })

/** Sends an event for each Escape key press, so that overlays can close wherever the focus is. */
export function useEscapeSignal(): void {
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      // While an input method is composing, Escape belongs to it and must not close an overlay.
      if (event.key === 'Escape' && !event.isComposing) sendPageEvent('global:escape')
    }
    // Capturing on the document comes before handlers on inner elements, which could stop the
    // event. The removal has to pass the same `capture` value, or the listener would stay.
    document.addEventListener('keydown', onKey, { capture: true })
    return () => document.removeEventListener('keydown', onKey, { capture: true })
  }, [])
}
