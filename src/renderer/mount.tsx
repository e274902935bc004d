/*
 * Renders the app inside an error boundary, or does nothing if the page has no root element.
 */
import { createRoot } from 'react-dom/client'
import { App } from './components/App/App'
import { ErrorBoundary } from './components/App/ErrorBoundary'

export function mount(): void {
  const root = document.getElementById('root')
  if (!root) return
  createRoot(root).render(
    <ErrorBoundary>
      <App />
    </ErrorBoundary>,
  )
}
