/*
 * Lets the user pay for a credit pack. The dialog keeps the payment method, Purchase keeps the
 * chosen pack and whether it is paid, and Payment handles exactly one order. Payment is keyed by
 * pack and method, so changing either discards the old order and creates a new one. Once the
 * watched order is paid, the result travels up through onPaid to Purchase, which shows the success
 * message and tells the caller.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { isSafeForSecrets } from '../../../shared/addresses'
import {
  createCreditOrder,
  formatCents,
  watchPaymentStatus,
  type CreditOrder,
  type CreditPack,
} from '../../services/creditsClient'
import { Badge } from '../controls/Badge'
import { Button } from '../controls/buttons/Button'
import { Dialog } from '../controls/overlays/Dialog'
import { Notice } from '../controls/Notice'
import { Spinner } from '../controls/Spinner'
import { openAddress } from '../controls/files/openOutside'
import { Tabs } from '../controls/layout/Tabs'
import { CartoonSuccess } from './CartoonSuccess'
import { formatNumber } from '../../../shared/text/formatNumber'

const PAYMENT_METHODS = [
  { id: 'wechat', label: '微信支付' },
  { id: 'alipay', label: '支付宝' },
] as const
type PaymentMethod = (typeof PAYMENT_METHODS)[number]['id']

interface BuyCreditsDialogProps {
  packs: CreditPack[]
  /** The credit pack to buy; the dialog is closed if undefined. */
  initialPackId?: string
  onClose(): void
  onPurchased(): void
}

export function BuyCreditsDialog({ packs, initialPackId, onClose, onPurchased }: BuyCreditsDialogProps) {
  // Kept here rather than in Purchase, which unmounts when the dialog closes, so the chosen method
  // is still selected at the next purchase.
  const [method, setMethod] = useState<PaymentMethod>('wechat')
  return (
    <Dialog title="购买积分" width={380} isOpen={initialPackId !== undefined} onClose={onClose}>
      {initialPackId && (
        <Purchase
          key={initialPackId}
          {...{ packs, initialPackId, method, onClose, onPurchased }}
          onChooseMethod={setMethod}
        />
      )}
    </Dialog>
  )
}

interface PurchaseProps extends BuyCreditsDialogProps {
  initialPackId: string
  method: PaymentMethod
  onChooseMethod(method: PaymentMethod): void
}

function Purchase(props: PurchaseProps) {
  const { packs, initialPackId, method, onChooseMethod, onClose, onPurchased } = props
  // The prop only gives the first value. A different initialPackId takes effect because it is also
  // the key of Purchase, which then starts afresh.
  const [packId, setPackId] = useState(initialPackId)
  const [isPaid, setPaid] = useState(false)
  // Reports the purchase at once, while the success message stays until the user closes it.
  const finish = () => {
    setPaid(true)
    onPurchased()
  }
  // Returning here also unmounts Payment, whose cleanup stops watching the order.
  if (isPaid) return <CartoonSuccess title="支付成功" desc="积分已到账，可以开始使用啦" onClose={onClose} />
  return (
    <>
      <div className="credits-packs">
        {packs.map(({ id, credits, bonus, priceFen, tag }) => (
          <button key={id} type="button" aria-pressed={id === packId} onClick={() => setPackId(id)}>
            {tag && <Badge>{tag}</Badge>}
            <strong>{formatNumber(credits)} 积分</strong>
            {bonus > 0 && <small>赠 {formatNumber(bonus)}</small>}
            <span>¥{formatCents(priceFen)}</span>
          </button>
        ))}
      </div>
      <Tabs label="支付方式" choices={PAYMENT_METHODS} current={method} onChange={onChooseMethod} />
      <Payment key={`${packId} ${method}`} packId={packId} method={method} onPaid={finish} />
    </>
  )
}

interface PaymentProps {
  packId: string
  method: PaymentMethod
  onPaid(): void
}

/** Creates an order and waits for the payment. */
function Payment({ packId, method, onPaid }: PaymentProps) {
  const [order, setOrder] = useState<CreditOrder>()
  const [problem, setProblem] = useState('')
  // Purchase passes a new finish function on each render. As an effect event it can be called in
  // its latest form without being a dependency, which would otherwise create another order on each
  // render.
  const handlePaid = useEffectEvent(onPaid)
  useEffect(() => {
    // Becomes false on cleanup and after the first paid status. An order that arrives late is then
    // ignored, and onPaid runs at most once per order.
    let isWanted = true
    // Does nothing until the order has arrived, so the cleanup can call it at any time.
    let stopWatching = () => {}
    const take = (order: CreditOrder) => {
      if (!isWanted) return
      // A refused address throws inside the promise chain, so the catch below shows the message,
      // and the order is neither stored nor watched.
      if (!order.qrCode && order.redirectUrl) openPaymentPage(order.redirectUrl)
      setOrder(order)
      stopWatching = watchPaymentStatus(order.orderId, ({ status }) => {
        if (status !== 'paid' || !isWanted) return
        isWanted = false
        handlePaid()
      })
    }
    createCreditOrder(packId, method)
      .then(take)
      .catch((error: Error) => isWanted && setProblem(`❌ ${error.message || '创建订单失败'}`))
    return () => {
      isWanted = false
      stopWatching()
    }
  }, [packId, method])

  if (problem) return <Notice isError text={problem} />
  if (!order) return <Spinner />
  const { qrCode, redirectUrl, providerLabel } = order
  // Without a QR code the payment happens on a page outside the dialog. The button opens that page
  // again in case the user has closed it.
  if (!qrCode)
    return (
      <p className="credits-foot">
        正在等待{providerLabel}完成…
        {redirectUrl && (
          <Button kind="quiet" onClick={() => openPaymentPage(redirectUrl)}>
            再次打开支付页面
          </Button>
        )}
      </p>
    )
  return (
    <figure className="credits-payment">
      <img src={qrCode} alt={`${providerLabel}支付二维码`} width={200} height={200} />
      <figcaption>打开{providerLabel}扫一扫，支付成功后本页面会自动更新。</figcaption>
    </figure>
  )
}

/** Opens a payment page, but only over an encrypted connection, because others could replace the page. */
function openPaymentPage(address: string): void {
  // The scheme is checked first, so that other kinds of links are never passed to the system, then
  // the syntax, then the rule for addresses that may carry secrets.
  if (!/^https?:/i.test(address) || !URL.canParse(address) || !isSafeForSecrets(address))
    throw new Error('支付页面的地址不安全，没有打开')
  void openAddress(address)
}
