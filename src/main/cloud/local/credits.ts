import { createHash } from 'node:crypto'
import type { LocalAccount, LocalAccounts } from '../accounts/localAccounts'
import type { SimulatedPayment } from './SimulatedPayment'
import type { Route } from './routes'

export const signUpGrant = 1000
const inviteReward = 500
const newUserBonus = 50

interface Grant {
  id: string
  amount: number
  refType: 'register' | 'invite' | 'recharge'
  reason: string
  createdAt: number
}

/**
 * Routes for credits. Nothing is charged here, so an account keeps all granted credits and can always use the model.
 */
export function creditRoutes(accounts: LocalAccounts, payment: SimulatedPayment): Route[] {
  const grantsOf = async (account: LocalAccount): Promise<Grant[]> => {
    const grants = [...earnedGrants(account, await accounts.all()), ...payment.grantsOf(account.id)]
    return grants.sort((a, b) => b.createdAt - a.createdAt)
  }

  return [
    {
      method: 'GET',
      path: '/api/credits/balance',
      access: 'account',
      handle: async ({ account }) => ({
        balance: (await grantsOf(account)).reduce((sum, { amount }) => sum + amount, 0),
        config: { CREDITS_PER_1K_TOKENS: 0 },
        refreshedAt: Date.now(),
      }),
    },
    {
      method: 'GET',
      path: '/api/credits/transactions',
      access: 'account',
      handle: async ({ account, query }) => ({
        transactions: (await grantsOf(account))
          .map(({ id, amount, refType, reason, createdAt }) => ({
            id,
            delta: amount,
            ref_type: refType,
            reason,
            created_at: createdAt,
          }))
          .slice(0, Number(query.get('limit')) || 50),
      }),
    },
    {
      method: 'GET',
      path: '/api/credits/grants',
      access: 'account',
      handle: async ({ account }) => ({
        grants: (await grantsOf(account)).map(({ id, amount, refType, reason }) => ({
          id,
          amount,
          remaining: amount,
          expiresAt: null,
          refType,
          reason,
        })),
      }),
    },
    {
      method: 'GET',
      path: '/api/credits/invite',
      access: 'account',
      handle: async ({ account }) => ({
        code: inviteCodeOf(account),
        config: { INVITE_REWARD: inviteReward, NEW_USER_BONUS: newUserBonus },
        invitedCount: (await accounts.all()).filter(({ invitedBy }) => invitedBy === account.id).length,
      }),
    },
    {
      method: 'GET',
      path: '/api/credits/packs',
      access: 'account',
      handle: () => ({ packs: payment.packs }),
    },
  ]
}

function earnedGrants(account: LocalAccount, accounts: readonly LocalAccount[]): Grant[] {
  const { id, createdAt, invitedBy } = account
  const grants: Grant[] = [
    { id: `${id}:register`, amount: signUpGrant, refType: 'register', reason: '注册赠送', createdAt },
  ]
  if (invitedBy)
    grants.push({
      id: `${id}:invited`,
      amount: newUserBonus,
      refType: 'invite',
      reason: '受邀注册',
      createdAt,
    })
  for (const friend of accounts.filter((other) => other.invitedBy === id))
    grants.push({
      id: `${friend.id}:inviter`,
      amount: inviteReward,
      refType: 'invite',
      reason: `邀请 ${friend.nickname} 注册`,
      createdAt: friend.createdAt,
    })
  return grants
}

export function accountInvitedBy(code: string, accounts: readonly LocalAccount[]): LocalAccount | undefined {
  return code ? accounts.find((account) => inviteCodeOf(account) === code.toUpperCase()) : undefined
}

function inviteCodeOf(account: LocalAccount): string {
  return createHash('sha256').update(account.id).digest('hex').slice(0, 8).toUpperCase()
}
