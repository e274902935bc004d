/*
 * Catches errors thrown while its children render and shows the message with a reload button in
 * their place. React calls getDerivedStateFromError first, and the state it returns makes render
 * switch to the error.
 */
import { Component, type ReactNode } from 'react'
import { sendPageEvent } from '../../pageEvents'
import { Button } from '../controls/buttons/Button'

interface ErrorState {
  /**
   * The error is wrapped in an object, so that a thrown null or undefined still counts as a
   * failure.
   */
  failure: { error: unknown } | null
}

/** Shows an error instead of the page if rendering fails. */
export class ErrorBoundary extends Component<{ children: ReactNode }, ErrorState> {
  override state: ErrorState = { failure: null }

  static getDerivedStateFromError(error: unknown): ErrorState {
    return { failure: { error } }
  }

  override componentDidCatch(): void {
    sendPageEvent('app-ready') // otherwise the splash screen would cover the error
  }

  reload = () => {
    this.setState({ failure: null })
    location.reload()
  }

  override render(): ReactNode {
    if (!this.state.failure) return this.props.children
    const { error } = this.state.failure
    // Anything thrown that isn't an Error has no message here and gets the general text.
    const { message = '', stack = '' } = error instanceof Error ? error : {}
    return (
      <main className="app-error" role="alert">
        <span aria-hidden>⚠️</span>
        <h1>应用发生了错误</h1>
        <p>{message || '未知错误'}</p>
        {stack && <pre>{stack.split('\n').slice(0, 6).join('\n')}</pre>}
        <Button kind="primary" onClick={this.reload}>
          重新加载
        </Button>
      </main>
    )
  }
}
