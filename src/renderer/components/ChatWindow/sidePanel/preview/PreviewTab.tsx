/*
 * Draws the preview's toolbar and, below it, either the page or the start list, depending on
 * whether the side panel's state holds an address. The controls don't touch the page directly:
 * they call the host or hand an address to `previewPage`, and the tab follows the address in the
 * store. The page reports through `onHistory` whether it can go back or forward, which enables the
 * two arrow buttons.
 */
import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import type { ConversationPart } from '../../../../../shared/conversation'
import { Icon } from '../../../../theme/Icon'
import { IconButton } from '../../../controls/buttons/Button'
import { openAddress, openOutside } from '../../../controls/files/openOutside'
import { isComposing } from '../../../controls/isComposing'
import { previewPage, useSidePanel } from '../../state/sidePanel'
import { addressOf, isOnThisMachine } from './addressOf'
import { PageNotice } from './PageNotice'
import { PreviewPage } from './PreviewPage'
import { PreviewStart } from './PreviewStart'
import './preview.css'

/** A small browser for the web pages that the agent builds. */
export function PreviewTab({ conversation }: { conversation: ConversationPart }) {
  const address = useSidePanel(({ address }) => address)
  const [history, setHistory] = useState({ canGoBack: false, canGoForward: false })
  // The ref is on the outermost element, so full screen includes the toolbar and not just the
  // page.
  const place = useRef<HTMLDivElement>(null)
  return (
    <div className="preview" ref={place}>
      <nav>
        <IconButton
          icon="ChevronLeft"
          label="后退"
          disabled={!history.canGoBack}
          onClick={() => void hostApi.previewBrowser.back()}
        />
        <IconButton
          icon="ChevronRight"
          label="前进"
          disabled={!history.canGoForward}
          onClick={() => void hostApi.previewBrowser.forward()}
        />
        <AddressField address={address} />
        <IconButton
          icon="RefreshCw"
          size={14}
          label="刷新"
          disabled={!address}
          onClick={() => reload(address)}
        />
        <IconButton
          icon="ExternalLink"
          size={14}
          label="在外部浏览器中打开"
          disabled={!address}
          onClick={() => void openInBrowser(address)}
        />
        <IconButton
          icon="Maximize"
          size={14}
          label="进入全屏"
          disabled={!address}
          onClick={() => void place.current!.requestFullscreen()}
        />
      </nav>
      {address ? (
        <>
          <PreviewPage conversationId={conversation.id} onHistory={setHistory} />
          <PageNotice onOpenInBrowser={() => void openInBrowser(address)} />
        </>
      ) : (
        <PreviewStart conversation={conversation} />
      )}
    </div>
  )
}

/**
 * Opens the address again, which also checks whether it can be reached. An address with "#" would only scroll, so it is
 * reloaded.
 */
function reload(address: string): void {
  if (address.includes('#')) void hostApi.previewBrowser.reload()
  else previewPage(address)
}

/** The address field. It keeps the text that is being typed while the page navigates. */
function AddressField({ address }: { address: string }) {
  const field = useRef<HTMLInputElement>(null)
  // The text that code last put into the field. Comparing it with the field's value tells an
  // edited field from one that is merely focused.
  const shown = useRef(address)
  useEffect(() => {
    const input = field.current!
    // With `localhost:5173/a` shown and `exam` typed, a navigation to `localhost:5173/b` leaves
    // `exam` alone. A focused field that still reads `localhost:5173/a` takes the new address.
    if (input === document.activeElement && input.value !== shown.current) return
    input.value = shown.current = address
  }, [address])
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    const wanted = addressOf(event.currentTarget.value)
    // An Enter that belongs to an input method's composition must not navigate, and neither must a
    // blank field, for which `addressOf` returns an empty string.
    if (event.key !== 'Enter' || isComposing(event) || !wanted) return
    event.currentTarget.value = shown.current = wanted
    event.currentTarget.blur()
    previewPage(wanted)
  }
  // The input is uncontrolled: `defaultValue` counts only when it is first mounted, and later
  // addresses arrive through the effect. Rendering again therefore can't overwrite what is being
  // typed.
  return (
    <label>
      <Icon name="Globe" size={13} />
      <input
        ref={field}
        aria-label="网址"
        placeholder="输入网址"
        spellCheck={false}
        defaultValue={address}
        onFocus={({ currentTarget }) => currentTarget.select()}
        onKeyDown={onKeyDown}
      />
    </label>
  )
}

const openInBrowser = (address: string) =>
  isOnThisMachine(address) ? openOutside(address) : openAddress(address)
