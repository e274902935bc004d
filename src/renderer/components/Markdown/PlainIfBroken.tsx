import { Component, type ReactNode } from 'react'

interface PlainIfBrokenProps {
  text: string
  children: ReactNode
}

/** Shows a text as it is written if its formatted form can't be drawn, so that the rest of the page stays. */
export class PlainIfBroken extends Component<PlainIfBrokenProps, { broken?: string; failed?: true }> {
  override state: { broken?: string; failed?: true } = {}

  static getDerivedStateFromError(): { failed: true } {
    return { failed: true }
  }

  static getDerivedStateFromProps({ text }: PlainIfBrokenProps, state: { broken?: string; failed?: true }) {
    if (state.failed) return { broken: text, failed: undefined }
    const isAnother = state.broken !== undefined && !text.startsWith(state.broken)
    return isAnother ? { broken: undefined } : null
  }

  override render(): ReactNode {
    if (this.state.broken === undefined) return this.props.children
    return <pre className="markdown-plain">{this.props.text}</pre>
  }
}
