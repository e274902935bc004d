/*
 * Draws the line between goals that an answer alone satisfies and goals that need something done.
 */
import { expect, test } from 'vitest'
import { onlyAsks } from './onlyAsks'

test.each([
  '这个项目是做什么的',
  '怎么运行这个项目？',
  '今天天气',
  'a.txt 的第二行写的是什么',
  '你刚才改了哪些文件？',
  '配置文件在哪里',
  '这个项目能在 Windows 上运行吗？',
  '如果要修改颜色，应该改哪个文件？',
  '介绍一下怎么部署',
  '“创建”用英文怎么说',
  '登录页为什么报错？',
  '路由的实现原理是什么',
  'run.sh 有什么用',
  '重构是什么意思',
  '安装步骤有哪些',
  'How do I install this?',
  'Is it safe to delete node_modules?',
  '关闭按钮在哪里？',
  'explain the build',
  '写一首关于春天的诗',
  '帮我写一封请假邮件',
  'Write a haiku about rain',
])('asks only: %s', (goal) => {
  expect(onlyAsks(goal)).toBe(true)
})

// Many of these share words with the questions above. 登录页为什么报错？ only asks, but with 修复它 behind it
// wants a change, and a poem stops being a mere answer once it is to be saved to poem.txt.
test.each([
  '把 a.txt 的第二行改成二',
  '修复登录页的报错',
  '登录页报错了',
  '登录页为什么报错？修复它',
  '能帮我写一个网页吗？',
  '可以把标题改成红色吗？',
  '写一篇介绍什么是闭包的文章',
  '看看怎么运行，把步骤写到 README',
  '总结这个项目并保存成 Word',
  '在 src 下创建一个页面，显示现在几点',
  '做一个网页',
  '整理文件',
  '换个颜色',
  '清理一下临时文件',
  '加几个按钮',
  '写日志',
  '把诗写在 a.txt 里',
  '把它删了',
  '写过程说明',
  '想要做一个网页',
  '如果报错就修复它',
  'Can you fix the login bug?',
  'Create a page that shows how to use it',
  'look at the log and fix it',
  '写一首诗，保存到 poem.txt',
  '做一个讲故事的网页',
  '写一份周报',
  '写一个微信登录按钮',
  '写一个发邮件的函数',
  '改写标题',
])('wants something done: %s', (goal) => {
  expect(onlyAsks(goal)).toBe(false)
})
