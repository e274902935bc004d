/*
 * Shows a greeting for the time of day, and a button for the side bar while that is hidden.
 */
import { useState } from 'react'
import { getCurrentUser } from '../../services/authSession'
import { Icon } from '../../theme/Icon'
import type { ViewProps } from './views'

/** The calm middle of the window while no conversation is open. */
export function HomeView({ sidebarVisible, onToggleSidebar }: ViewProps) {
  // Computed once when mounted, so the greeting doesn't change while the view stays open.
  const [title] = useState(() => `${greeting(new Date().getHours())}，${getCurrentUser()?.nickname}`)
  return (
    <div className="home-view">
      {!sidebarVisible && (
        <button
          type="button"
          className="icon-button home-sidebar"
          title="显示侧边栏"
          onClick={onToggleSidebar}
        >
          <Icon name="PanelLeft" />
        </button>
      )}
      <h1>{title}</h1>
    </div>
  )
}

function greeting(hour: number): string {
  // Each limit relies on the ones before it: 11 fails the first two checks and is below 13, so it
  // gives '中午好'.
  if (hour < 6) return '夜深了'
  if (hour < 11) return '早上好'
  if (hour < 13) return '中午好'
  return hour < 18 ? '下午好' : '晚上好'
}
