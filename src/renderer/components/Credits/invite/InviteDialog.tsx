/*
 * Lets the user invite friends by link, QR code, code or poster. Opening the dialog makes
 * useInvitation fetch the code and rewards and build the link from them; InvitationView then
 * passes this data to the parts that share, copy or draw it. Sharing uses the system's dialog
 * where possible and otherwise copies the link.
 */
import { useEffect, useState } from 'react'
import { fetchInviteInfo } from '../../../services/creditsClient'
import { SERVER_URL } from '../../../services/serverApi'
import { Button } from '../../controls/buttons/Button'
import { Dialog } from '../../controls/overlays/Dialog'
import { Notice } from '../../controls/Notice'
import { Spinner } from '../../controls/Spinner'
import { showToast } from '../../controls/overlays/Toast'
import { copyToClipboard } from '../../controls/buttons/copyToClipboard'
import { useCopy } from '../../controls/buttons/useCopy'
import { drawInvitePoster, type Invitation } from './drawInvitePoster'
import { qrCode } from './qrCode'
import './invite.css'

/**
 * Shown if the service sends no reward settings. Only null or undefined is replaced, so a
 * configured reward of 0 stays 0.
 */
const USUAL_REWARD = 500
const USUAL_BONUS = 50

interface InviteDialogProps {
  visible: boolean
  onClose(): void
}

/** The dialog for inviting friends: a link, its QR code and a poster. */
export function InviteDialog({ visible, onClose }: InviteDialogProps) {
  // The problem is shown only while there is no invitation. If loading fails on a later opening,
  // the earlier invitation stays visible.
  const { invitation, problem } = useInvitation(visible)
  return (
    <Dialog
      className="invite"
      title="邀请好友，一起用 AI 提效"
      width={460}
      isOpen={visible}
      onClose={onClose}
    >
      {invitation && <InvitationView key={invitation.code} {...invitation} />}
      {!invitation && (problem ? <Notice isError text={problem} /> : <Spinner />)}
    </Dialog>
  )
}

/**
 * Adds the one value that the poster doesn't need; InvitationView separates it again before
 * passing on the rest.
 */
interface LoadedInvitation extends Invitation {
  invitedCount: number
}

/** Loads the invitation each time the dialog opens. */
function useInvitation(visible: boolean) {
  // Belongs to the dialog component and outlives closing, so reopening shows the previous
  // invitation at once while a new one loads.
  const [invitation, setInvitation] = useState<LoadedInvitation>()
  const [problem, setProblem] = useState('')
  useEffect(() => {
    // Nothing is fetched while the dialog is closed.
    if (!visible) return
    fetchInviteInfo().then(
      ({ code, config, invitedCount }) =>
        setInvitation({
          code,
          invitedCount,
          link: `${SERVER_URL}/invite.html?code=${encodeURIComponent(code)}`,
          reward: config?.INVITE_REWARD ?? USUAL_REWARD,
          bonus: config?.NEW_USER_BONUS ?? USUAL_BONUS,
        }),
      (error: Error) => setProblem(error.message || '获取邀请码失败'),
    )
  }, [visible])
  return { invitation, problem }
}

/**
 * Keyed by the code in InviteDialog, so a different code also discards a poster drawn for the old
 * one.
 */
function InvitationView({ invitedCount, ...invitation }: LoadedInvitation) {
  const { code, link, reward, bonus } = invitation
  return (
    <>
      <p>
        每邀请 1 位好友注册成功，你即可获得 <strong>{reward}</strong> 积分奖励
      </p>
      <dl className="invite-rewards">
        <div>
          <dt>分享者得</dt>
          <dd>+{reward}</dd>
        </div>
        <div>
          <dt>好友新人礼</dt>
          <dd>+{bonus}</dd>
        </div>
      </dl>
      <figure>
        <img src={qrCode(link, '#1f2330', 1)} alt="邀请二维码" width={152} height={152} />
        <figcaption>手机扫码，一键分享</figcaption>
      </figure>
      <small className="invite-link" title={link}>
        {link}
      </small>
      <ShareButton link={link} bonus={bonus} />
      <Button
        onClick={async () =>
          showToast((await copyToClipboard(code)) ? '邀请码已复制' : '复制失败，请手动选择复制')
        }
      >
        复制我的邀请码 {code}
      </Button>
      <Poster invitation={invitation} />
      <footer className="invite-foot">
        <small>好友通过你的链接下载并注册，奖励将自动发放到你的账户</small>
        <small>已成功邀请 {invitedCount} 人</small>
      </footer>
    </>
  )
}

function ShareButton({ link, bonus }: { link: string; bonus: number }) {
  const { isCopied, copy } = useCopy()
  // Tries the system's dialog first and copies the link only if that is impossible. The button's
  // label changes through isCopied, so it does so only after copying.
  const share = async () => {
    const outcome = await offerToShare({
      title: 'Quorvel · AI 智能体工作台',
      text: `我在用 Quorvel 写代码、做文档、跑自动化任务，推荐你也来试试，注册还能领 ${bonus} 积分新人礼！`,
      url: link,
    })
    // Also reached when the user cancels; copying the link then would do something they had just
    // declined.
    if (outcome === 'done') return
    const isDone = await copy(link)
    showToast(isDone ? '邀请链接已复制，去微信 / QQ 发给好友吧' : '复制失败，请手动选择链接复制')
  }
  return (
    <Button kind="primary" icon={isCopied ? 'Check' : undefined} onClick={() => void share()}>
      {isCopied ? '链接已复制' : '分享邀请链接'}
    </Button>
  )
}

/** Opens the system's share dialog. Cancelling it also counts as done. */
async function offerToShare(data: ShareData): Promise<'done' | 'impossible'> {
  // Not every platform has this function.
  if (!navigator.share) return 'impossible'
  try {
    await navigator.share(data)
    return 'done'
  } catch (error) {
    // The Web Share API rejects with an AbortError when the user cancels. Other errors lead to
    // copying instead.
    return error instanceof Error && error.name === 'AbortError' ? 'done' : 'impossible'
  }
}

/**
 * Draws the poster only on request and keeps it as an address that serves both the preview and the
 * download link. Hiding it discards it, so it must be drawn again.
 */
function Poster({ invitation }: { invitation: Invitation }) {
  const [poster, setPoster] = useState<string>()
  const [isDrawing, setDrawing] = useState(false)
  const draw = async () => {
    // Disables the button, so that a second drawing can't start before this one ends.
    setDrawing(true)
    try {
      setPoster(await drawInvitePoster(invitation))
    } catch (error) {
      // A poster drawn earlier stays visible if drawing it again fails.
      showToast((error as Error).message || '海报生成失败')
    }
    // Reached after success and failure alike, because the catch block doesn't rethrow. Otherwise
    // the button would stay disabled after an error.
    setDrawing(false)
  }
  return (
    <>
      <Button disabled={isDrawing} onClick={() => void draw()}>
        {poster ? '重新生成分享海报' : '生成专属分享海报'}
      </Button>
      {poster && (
        <div className="invite-poster">
          <img src={poster} alt="分享海报" width={246} />
          <a
            className="button"
            href={poster}
            download={`Quorvel-邀请海报-${invitation.code}.png`}
            onClick={() => showToast('海报已保存，快去分享吧')}
          >
            保存海报
          </a>
          <Button kind="quiet" onClick={() => setPoster(undefined)}>
            收起
          </Button>
        </div>
      )}
    </>
  )
}
