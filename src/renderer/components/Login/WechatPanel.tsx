/*
 * Draws the state of a WeChat sign-in: a notice if it is unavailable, otherwise the QR code with a
 * tip and a button to cancel. The components subscribe to the store of `signIn` and call its
 * actions, so the phases themselves change elsewhere. The exception is loading: the code's area
 * reports failures through `signIn.fail` and remembers which image has loaded. An overlay then
 * covers the code according to the phase.
 */
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { Icon } from '../../theme/Icon'
import { Button } from '../controls/buttons/Button'
import { Spinner } from '../controls/Spinner'
import type { createWechatSignIn } from './createWechatSignIn'
import './wechatPanel.css'

/**
 * Derived from the factory, so changes to its actions are checked here too.
 */
type SignIn = ReturnType<typeof createWechatSignIn>

export function WechatPanel({ signIn }: { signIn: SignIn }) {
  const { phase, tip, isSimulated } = useStore(signIn.store)
  // No code exists in this phase, so the QR area and the cancel button are left out. The button
  // here runs a whole new start.
  if (phase === 'unavailable') {
    return (
      <div className="login-unavailable">
        <Icon name="Info" size={28} />
        <strong>微信登录暂不可用</strong>
        <p>请联系管理员在后台管理系统开启「微信登录」并填写开放平台信息</p>
        <Button onClick={signIn.start}>重新检测</Button>
      </div>
    )
  }
  // Once the phase has an entry in `endings`, the overlay offers a retry and the cancel button
  // disappears.
  return (
    <div className="login-wechat">
      {isSimulated && <p className="login-simulated">开发调试模式 · 模拟扫码</p>}
      <QrArea signIn={signIn} />
      <p className="login-tip" role="status">
        <Icon name="Smartphone" size={14} />
        {tip}
      </p>
      {!endings[phase] && (
        <Button kind="quiet" className="login-link" onClick={() => void signIn.cancel()}>
          取消
        </Button>
      )}
    </div>
  )
}

function QrArea({ signIn }: { signIn: SignIn }) {
  const { phase, pageUrl, imageUrl } = useStore(signIn.store)
  // Holds the address instead of a boolean, so a new code counts as loading without a reset: after
  // image A has loaded, image B is covered until its own `onLoad`.
  const [loadedImage, setLoadedImage] = useState<string>()

  useEffect(() => {
    // The returned function ends the subscription when the address changes or the panel closes.
    // Without `window.hostApi` there is nothing to subscribe to.
    if (!pageUrl) return
    // The iframe has no event for failed loading, but the desktop shell reports it.
    return window.hostApi?.window.onFrameFailed(() => signIn.fail('二维码加载失败，请检查网络后重试'))
  }, [pageUrl, signIn])

  // The store sets `pageUrl` only if there is no image. With neither address, the waiting text
  // fills the area.
  return (
    <div className="login-qr" data-theme="light" data-shape={pageUrl ? 'page' : imageUrl ? 'image' : 'none'}>
      {pageUrl && (
        <iframe
          title="微信扫码登录"
          src={pageUrl}
          scrolling="no"
          // oxlint-disable-next-line react/iframe-missing-sandbox -- safe for a page of another origin
          sandbox="allow-scripts allow-forms allow-same-origin"
          referrerPolicy="no-referrer"
        />
      )}
      {imageUrl && (
        <img
          alt="微信扫码登录"
          src={imageUrl}
          onLoad={() => setLoadedImage(imageUrl)}
          onError={() => signIn.fail('二维码加载失败，请点击「重新获取」')}
        />
      )}
      {!pageUrl && !imageUrl && (
        <div className="login-qr-waiting">
          <Spinner />
          <span>正在生成二维码…</span>
          <small>通常 1~2 秒</small>
        </div>
      )}
      <Overlay
        phase={phase}
        isLoading={Boolean(imageUrl) && loadedImage !== imageUrl}
        onRetry={signIn.start}
      />
    </div>
  )
}

/** Why the sign-in has ended, by its phase. */
const endings: Partial<Record<string, string>> = {
  expired: '二维码已失效',
  canceled: '已取消登录',
  error: '二维码加载失败',
}

interface OverlayProps {
  /**
   * A plain string, so it can index `endings`, which has entries for just some phases.
   */
  phase: string
  isLoading: boolean
  onRetry(): void
}

/** Covers the QR code while it loads, and when it can't be scanned any more. */
function Overlay({ phase, isLoading, onRetry }: OverlayProps) {
  // Comes first, so an ended code is covered even if its image is still loading.
  if (endings[phase]) {
    return (
      <div className="login-overlay">
        <strong>{endings[phase]}</strong>
        <Button onClick={onRetry}>🔄 重新获取</Button>
      </div>
    )
  }
  if (phase === 'scanned') {
    return (
      <div className="login-overlay">
        <b className="login-check">✓</b>
        <strong>扫描成功</strong>
        <span>请在手机上确认登录</span>
      </div>
    )
  }
  // During `starting` the area shows its own spinner. An embedded page never counts as loading,
  // because `isLoading` requires an image.
  if (phase !== 'waiting' || !isLoading) return null
  return (
    <div className="login-overlay">
      <Spinner />
      <span>二维码加载中…</span>
    </div>
  )
}
