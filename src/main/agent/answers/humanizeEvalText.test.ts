/*
 * Feeds raw model answers with progress marks through humanizeEvalText and pins the exact text
 * shown, including answers whose marks or brackets must stay as they are.
 */
import { expect, it } from 'vitest'
import { humanizeEvalText } from './humanizeEvalText'

it.each([
  ['页面写好了。\ntrue', '页面写好了。'],
  ['写了一半。\n[{"task": "样式"}, {"task": "部署"}]', '写了一半。\n\n接下来还需要：样式；部署'],
  ['改了登录。\n【评估】YES\n【理由】已成功完成登录页', '改了登录。\n\n搞定！已登录页'],
  ['改了登录。\n【评估】NO\n【剩余】无', '改了登录。'],
  ['【评估】NO\n【理由】还没测试\n【剩余】跑测试', '还差一点：还没测试\n\n接下来还需要：跑测试'],
  ['【理由】\n见下文', '【理由】\n见下文'],
  ['答案是 42 [1]', '答案是 42 [1]'],
])('%j is read as %j', (raw, text) => {
  expect(humanizeEvalText(raw)).toBe(text)
})
