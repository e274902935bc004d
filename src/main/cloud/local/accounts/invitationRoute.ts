import { sendHtml, type Route } from '../routes'

/** The page behind an invitation link. It explains that the link only works on this machine. */
export const invitationRoute: Route = {
  method: 'GET',
  path: '/invite.html',
  access: 'open',
  serve: ({ query, response }) => {
    const code = (query.get('code') ?? '').replace(/[^\w-]/g, '')
    sendHtml(
      response,
      `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>Quorvel 邀请</title>
<body style="max-width: 32em; margin: 20vh auto; padding: 0 1em; font: 16px/1.7 system-ui, sans-serif">
<h1 style="font-size: 1.4em">这个链接只在这台电脑上有效</h1>
<p>Quorvel 正在使用本机服务，其他电脑无法打开这个邀请链接。</p>${code && `<p>邀请码：<b>${code}</b></p>`}`,
    )
  },
}
