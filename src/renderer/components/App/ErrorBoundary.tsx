import { Component, type ReactNode } from 'react'
import { sendPageEvent } from '../../pageEvents'
import { Button } from '../controls/buttons/Button'

interface ErrorState {
  failure: { error: unknown } | null
}

/** Stands in for the whole page when a part of it could not be drawn. */
export class ErrorBoundary extends Component<{ children: ReactNode }, ErrorState> {
  override state: ErrorState = { failure: null }

  static getDerivedStateFromError(error: unknown): ErrorState {
    return { failure: { error } }
  }

  override componentDidCatch(): void {
    sendPageEvent('app-ready') // the splash would hide what happened
  }

  reload = () => {
    this.setState({ failure: null })
    location.reload()
  }

  override render(): ReactNode {
    if (!this.state.failure) return this.props.children
    const { error } = this.state.failure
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
