/*
 * Keeps orders for credit packs in memory and takes them from creation to payment. A signed-in
 * account creates an order and gets the URL of its payment page, and posting that page's form
 * marks the order as paid. The order object is the shared state: a stream that waits for the
 * payment leaves a callback in it, which the form's handler calls. Once paid, the order also
 * appears as a grant in `grantsOf`.
 */
import { randomUUID } from 'node:crypto'
import { openEventStream, HttpError, sendHtml, type Route } from './routes'

interface Pack {
  id: string
  credits: number
  bonus: number
  priceFen: number
  tag?: string
}

interface Order {
  id: string
  accountId: string
  pack: Pack
  /**
   * Unset until the order is paid, so this field alone tells whether it counts as a grant.
   */
  paidAt?: number
  onPaid: Set<() => void>
}

const providers = new Map([
  ['wechat', '微信支付'],
  ['alipay', '支付宝'],
])

/**
 * Simulates the purchase of credits, to test the dialogs. No money is charged, and the credits are lost when the
 * program ends.
 */
export class SimulatedPayment {
  readonly packs: readonly Pack[] = [
    { id: 'small', credits: 1000, bonus: 0, priceFen: 990 },
    { id: 'large', credits: 5000, bonus: 500, priceFen: 3900, tag: '推荐' },
  ]
  private readonly orders = new Map<string, Order>()

  /**
   * Derives the grants from the paid orders on each call instead of storing them. The large pack
   * yields 5000 + 500 = 5500.
   */
  grantsOf(accountId: string) {
    const paid = [...this.orders.values()].filter((order) => order.accountId === accountId && order.paidAt)
    return paid.map(({ id, pack, paidAt = 0 }) => ({
      id,
      amount: pack.credits + pack.bonus,
      refType: 'recharge' as const,
      reason: '模拟支付',
      createdAt: paidAt,
    }))
  }

  readonly routes: Route[] = [
    {
      method: 'POST',
      path: '/api/payment/credits/create',
      access: 'account',
      handle: async (call) => {
        const { packId, provider } = await call.readBody()
        const pack = this.packs.find(({ id }) => id === packId)
        const providerLabel = providers.get(String(provider))
        if (!pack || !providerLabel) throw new HttpError(400, '没有这个积分包或支付方式')
        const order: Order = { id: randomUUID(), accountId: call.account.id, pack, onPaid: new Set() }
        this.orders.set(order.id, order)
        const redirectUrl = `http://${call.request.headers.host}/pay.html/${order.id}`
        return { orderId: order.id, providerLabel, redirectUrl }
      },
    },
    {
      method: 'GET',
      path: '/api/payment/orders/:id/stream',
      access: 'account',
      serve: (call) => {
        const order = this.order(call.params.id)
        // Answers just as for an unknown id, so the reply doesn't reveal that another account has
        // this order.
        if (order.accountId !== call.account.id) throw new HttpError(404, '没有这个订单')
        const send = openEventStream(call.response)
        const tell = () => send('paid', { status: 'paid' })
        // An order that is already paid is reported at once, because a callback added now would
        // wait for a payment that has already happened.
        if (order.paidAt) return tell()
        order.onPaid.add(tell)
        call.signal.addEventListener('abort', () => order.onPaid.delete(tell))
      },
    },
    {
      method: 'GET',
      path: '/pay.html/:id',
      access: 'open',
      serve: ({ params, response }) => {
        const { pack, paidAt } = this.order(params.id)
        // Prices are whole fen, so 990 is shown as 9.90.
        const price = (pack.priceFen / 100).toFixed(2)
        const button = '<form method="post"><button>模拟支付</button></form>'
        sendHtml(response, `<meta charset="utf-8"><h1>¥${price}</h1>${paidAt ? '<p>已支付</p>' : button}`)
      },
    },
    {
      method: 'POST',
      path: '/pay.html/:id',
      access: 'open',
      serve: ({ params, response }) => {
        const order = this.order(params.id)
        // Keeps the time of the first payment if the form is posted again, so the date of the
        // grant doesn't move.
        order.paidAt ??= Date.now()
        for (const tell of order.onPaid) tell()
        sendHtml(response, '<meta charset="utf-8"><p>已支付，可以关闭这个页面。</p>')
      },
    },
  ]

  private order(id: string | undefined): Order {
    const order = this.orders.get(id ?? '')
    if (!order) throw new HttpError(404, '没有这个订单')
    return order
  }
}
