/*
 * Checks which closing words count as a promise of further work, in Chinese and English.
 */
import { expect, it } from 'vitest'
import { announcesNextStep } from './announcesNextStep'

it.each([
  '我看完了项目结构。接下来我会修改 App.vue。',
  '问题在第三行。现在我来修复它：',
  '让我先看看配置文件。',
  '好的，我将创建页面',
  '依赖装好了，继续实现登录页',
  'The config is wrong. Let me fix it.',
  "Next, I'll update the tests:",
])('announces a next step: %s', (answer) => expect(announcesNextStep(answer)).toBe(true))

// 我来加测试 alone would count as an announcement, but 需要 in the same sentence makes it an offer; 关注
// does the same for 我会继续关注.
it.each([
  '网页已写好，打开 index.html 就能看。',
  '已修复。如果还要改颜色，我可以继续。',
  '接下来你可以运行 npm start。',
  '改好了，需要的话告诉我，我来加测试。',
  '服务已经开始运行了。',
  '全部完成。我会继续关注。',
  '我已经把标题改成红色。',
  'Done. Let me know if you want more.',
  'I fixed the bug. You will see it after a reload.',
])('has come to its end: %s', (answer) => expect(announcesNextStep(answer)).toBe(false))
