import { Component, type ReactNode } from 'react'
import { messageOf } from '../../../shared/result'
import './plainIfBroken.css'

interface PlainIfBrokenProps {
  /** The text that the children draw. Parts without a text are replaced by a sentence about the error. */
  text?: string
  children: ReactNode
}

interface PlainIfBrokenState {
  error?: unknown
  /** The text that could not be drawn. */
  broken?: string
}

/** Shows plain text in place of a part that can't be drawn, so that the rest of the page stays. */
export class PlainIfBroken extends Component<PlainIfBrokenProps, PlainIfBrokenState> {
  override state: PlainIfBrokenState = {}

  static getDerivedStateFromError(error: unknown): PlainIfBrokenState {
    return { error }
  }

  static getDerivedStateFromProps({ text = '' }: PlainIfBrokenProps, { error, broken }: PlainIfBrokenState) {
    if (error !== undefined && broken === undefined) return { broken: text }
    const isAnother = broken !== undefined && !text.startsWith(broken)
    return isAnother ? { error: undefined, broken: undefined } : null
  }

  override render(): ReactNode {
    const { error, broken } = this.state
    if (broken === undefined) return this.props.children
    return <pre className="plain-text">{this.props.text || `这一部分显示不了：${messageOf(error)}`}</pre>
  }
}
