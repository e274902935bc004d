/*
 * Holds the contents of help sections, as components without props that HelpModal places in its
 * dialog. Docs and ApiGuide are fixed text, and Changelog draws the entries of reference.ts.
 * Shortcuts asks the host for the window's menu, flattens it with shortcutsIn and adds the chat's
 * keys, so the menu's shortcuts aren't listed a second time here.
 */
import { useEffect, useState } from 'react'
import { keysLabel } from '../../../bridge/menuBar/menuKeys'
import type { DrawnMenu, DrawnMenuItem } from '../../../shared/hostApi/desktop'
import logo from '../../assets/agent-icon-flow.svg'
import { sendPageEvent } from '../../pageEvents'
import { Icon } from '../../theme/Icon'
import { Button } from '../controls/buttons/Button'
import { ProgramVersions } from '../About/ProgramVersions'
import { CHANGELOG, CHAT_KEYS } from './reference'

export const Docs = () => (
  <>
    <h3>📖 使用指南</h3>
    <p>
      Quorvel 是在你自己的电脑上运行 AI
      智能体的桌面应用：接入多种模型，回答问题，读写文件，并把较大的任务一步步做完。
    </p>
    <h4>快速开始</h4>
    <ol>
      <li>在对话窗口连接一个模型：选择服务，填写 API Key。</li>
      <li>说出目标，例如“做一个记账网页”或“把这份表格写成总结”。</li>
      <li>要写文件时，它会问你放在哪个文件夹；也可以先在输入框下方选好。</li>
      <li>看它怎么做：每一处修改都显示出来，可以撤销。</li>
    </ol>
    <h4>什么时候会先问你</h4>
    <ul>
      <li>要删除你原有的文件。</li>
      <li>有东西会永久丢失，不能撤销。</li>
      <li>要读取任务文件夹以外、你自己的文件。</li>
      <li>要把内容发到你没有提过的网站、服务或邮箱。</li>
    </ul>
    <p>
      其余的直接执行。自动化按时运行时没有人回答：能撤销的照做，其余的跳过并告诉你，除非你在“运行一次”时允许过同样的操作。
    </p>
    <h4>常用功能</h4>
    <ul>
      <li>
        <b>对话</b>：实时回答，支持 Markdown 和代码高亮。
      </li>
      <li>
        <b>任务</b>：智能体制定计划、读写文件、运行命令，并检查自己的结果。
      </li>
      <li>
        <b>工作空间</b>：按文件夹找到做过的任务，接着往下做。
      </li>
      <li>
        <b>文档</b>：生成 Word、PPT 和 Excel 文件。
      </li>
      <li>
        <b>编辑器</b>：看和改代码，带搜索、Git、终端和调试；智能体写的内容会马上出现。
      </li>
      <li>
        <b>技能</b>：教智能体按你的方式做一类工作，例如月报；在输入框里按 / 也能选用。
      </li>
      <li>
        <b>自动化</b>：让任务按时运行，或按时提醒你，窗口要开着。
      </li>
      <li>
        <b>插件</b>：给智能体添加新的工具。
      </li>
    </ul>
  </>
)

/**
 * A template string, because JSX would read the braces as expressions and join the lines.
 */
const REQUEST = `POST /v1/chat/completions
Content-Type: application/json

{
  "model": "模型名称",
  "messages": [{ "role": "user", "content": "你好" }],
  "stream": true
}`

export const ApiGuide = () => (
  <>
    <h3>🔌 API 接入指南</h3>
    <p>模型通过标准的 OpenAI 兼容接口接入；Anthropic 和 Ollama 的接口也能识别。</p>
    <h4>支持的接口格式</h4>
    <pre>{REQUEST}</pre>
    <h4>添加自定义模型</h4>
    <ol>
      <li>打开左下角用户菜单里的「连接模型」。</li>
      <li>选择服务，或填写它的 API 地址。</li>
      <li>填写 API Key，选择模型。</li>
      <li>保存后，在对话窗口就能使用这个模型。</li>
    </ol>
  </>
)

/** Lists the shortcuts of the window's menu and of the chat. */
export function Shortcuts() {
  // Empty until the menu arrives, and for good if there is no host; until then only the chat's
  // shortcuts are shown.
  const [menus, setMenus] = useState<DrawnMenu[]>([])
  // The void keeps the promise from being returned, since React expects an effect to return a
  // cleanup function or nothing. Without hostApi the whole chain is skipped, including then.
  useEffect(() => void window.hostApi?.desktop.getMenu().then(setMenus), [])
  const groups = menus.map(({ label, items }) => ({ name: label, shortcuts: shortcutsIn(items) }))
  // The chat's group comes last. A group without shortcuts yields false, which React doesn't draw,
  // so no empty heading appears.
  return [...groups, { name: '对话', shortcuts: CHAT_KEYS }].map(
    ({ name, shortcuts }) =>
      shortcuts.length > 0 && (
        <section key={name}>
          <h4>{name}</h4>
          <table>
            <tbody>
              {shortcuts.map(([keys, description]) => (
                <tr key={`${keys} ${description}`}>
                  <td>
                    <kbd>{keys}</kbd>
                  </td>
                  <td>{description}</td>
                </tr>
              ))}
            </tbody>
          </table>
        </section>
      ),
  )
}

/**
 * Flattens a menu, submenus included, into pairs of keys and label. An item's own pair comes
 * before those of its submenu. For example, an item with keys, a separator and an item without
 * keys whose submenu has two items with keys give 1 + 0 + 2 = 3 pairs.
 */
const shortcutsIn = (items: DrawnMenuItem[]): [keys: string, description: string][] =>
  items.flatMap((item) => {
    if (item === 'separator') return []
    const keys = item.keys && keysLabel(item.keys, window.hostApi?.platform === 'darwin')
    return [...(keys ? [[keys, item.label] as [string, string]] : []), ...shortcutsIn(item.items ?? [])]
  })

/**
 * Versions serve as React keys, as do the changes within a version, so neither may repeat.
 */
export const Changelog = () => (
  <>
    {CHANGELOG.map(({ version, date, changes }) => (
      <section key={version} className="help-release">
        <h4>
          {version} <time>{date}</time>
        </h4>
        <ul>
          {changes.map((change) => (
            <li key={change}>{change}</li>
          ))}
        </ul>
      </section>
    ))}
    <p className="help-note">
      <Icon name="Pin" size={14} /> 检查更新：菜单栏 → 帮助 → 检测更新
    </p>
  </>
)

/**
 * HelpModal gets its section as a prop, so the button can't switch it directly and sends a page
 * event instead.
 */
export const VersionInfo = () => (
  <div className="help-version">
    <img src={logo} alt="" width={64} height={64} />
    <h3>Quorvel</h3>
    <ProgramVersions />
    <Button onClick={() => sendPageEvent('menu:help:changelog')}>查看更新日志</Button>
  </div>
)
