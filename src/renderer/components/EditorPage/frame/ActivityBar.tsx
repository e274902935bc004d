import { Icon } from '../../../theme/Icon'
import { SIDE_VIEWS } from './sideViews'
import { showSidebarView, toggleSidebar, useSideView } from '../layout/useLayout'

/** Buttons for the side bar's views. The button of the visible view hides the side bar. */
export function ActivityBar() {
  const shownId = useSideView()
  return (
    <nav className="activity-bar" aria-label="视图">
      {SIDE_VIEWS.map(({ id, icon, label, Count }) => {
        const isShown = id === shownId
        return (
          <button
            key={id}
            type="button"
            title={label}
            aria-label={label}
            aria-pressed={isShown}
            onClick={() => (isShown ? toggleSidebar() : showSidebarView(id))}
          >
            <Icon name={icon} size={22} />
            {Count && <Count />}
          </button>
        )
      })}
    </nav>
  )
}
