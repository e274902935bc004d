import Info from 'lucide-react/icons/info'
import Smartphone from 'lucide-react/icons/smartphone'
import { useEffect, useState, type ReactNode } from 'react'
import { useStore } from 'zustand'
import type { createWechatSignIn } from './createWechatSignIn'
import { Button } from '../controls/buttons/Button'
import { Spinner } from '../controls/Spinner'
import './wechatPanel.css'

type SignIn = ReturnType<typeof createWechatSignIn>

export function WechatPanel({ signIn }: { signIn: SignIn }) {
  const { phase, tip, isSimulated } = useStore(signIn.store)
  if (phase === 'unavailable') {
    return (
      <div className="login-unavailable">
        <Info size={28} aria-hidden />
        <strong>微信登录暂不可用</strong>
        <p>请联系管理员在后台管理系统开启「微信登录」并填写开放平台信息</p>
        <Button onClick={signIn.start}>重新检测</Button>
      </div>
    )
  }
  return (
    <div className="login-wechat">
      {isSimulated && <p className="login-simulated">开发调试模式 · 模拟扫码</p>}
      <QrArea signIn={signIn} />
      <p className="login-tip" role="status">
        <Smartphone size={14} aria-hidden />
        {tip}
      </p>
      {!['expired', 'canceled', 'error'].includes(phase) && (
        <Button kind="quiet" className="login-link" onClick={() => void signIn.cancel()}>
          取消
        </Button>
      )}
    </div>
  )
}

function QrArea({ signIn }: { signIn: SignIn }) {
  const { phase, pageUrl, imageUrl } = useStore(signIn.store)
  const [loadedImage, setLoadedImage] = useState<string>()

  useEffect(() => {
    if (!pageUrl) return
    // The iframe has no event for failed loading, but the desktop shell reports it.
    return window.hostApi?.window.onFrameFailed(() => signIn.fail('二维码加载失败，请检查网络后重试'))
  }, [pageUrl, signIn])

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

function Overlay(state: { phase: string; isLoading: boolean; onRetry: () => void }): ReactNode {
  const ended: Record<string, string> = {
    expired: '二维码已失效',
    canceled: '已取消登录',
    error: '二维码加载失败',
  }
  if (ended[state.phase]) {
    return (
      <div className="login-overlay">
        <strong>{ended[state.phase]}</strong>
        <Button onClick={state.onRetry}>🔄 重新获取</Button>
      </div>
    )
  }
  if (state.phase === 'scanned') {
    return (
      <div className="login-overlay">
        <b className="login-check">✓</b>
        <strong>扫描成功</strong>
        <span>请在手机上确认登录</span>
      </div>
    )
  }
  if (state.phase !== 'waiting' || !state.isLoading) return null
  return (
    <div className="login-overlay">
      <Spinner />
      <span>二维码加载中…</span>
    </div>
  )
}
