/*
 * Shows the system preferences and applies each change directly, without a save button. Values
 * from the settings storage are read by subscription, so changes made elsewhere appear here too.
 * The login item and the sandbox belong to the host and are fetched again whenever the tab comes
 * into view. Their switches move first and then settle on the host's answer, while a proxy address
 * is stored only after the check.
 */
import { useEffect, useState, useSyncExternalStore } from 'react'
import type { SandboxState } from '../../../shared/hostApi/shell'
import { FILE_ICON_THEMES } from '../../fileTypes/fileIcons'
import { getSetting, setSetting, subscribeSettings } from '../../storage/settingsDb'
import { chooseEditorTheme, EDITOR_THEME_CHOICES, useEditorThemeChoice } from '../../stores/editorTheme'
import { showMascot, useMascotShown } from '../../stores/mascot'
import { setIconTheme, useIconTheme } from '../../stores/iconTheme'
import {
  applyUiFontScale,
  applyUiTheme,
  getUiFontScale,
  UI_FONT_SCALES,
  UI_THEMES,
  useUiTheme,
} from '../../stores/uiTheme'
import { Card } from '../controls/layout/Card'
import { FormRow, Select, Switch, TextField } from '../controls/Fields'
import { onEnter } from '../controls/isComposing'
import { allowNotifications } from '../controls/overlays/notify'

export function SystemTab({ isShown }: { isShown: boolean }) {
  const theme = useUiTheme()
  const fontScale = useSyncExternalStore(subscribeSettings, getUiFontScale)
  // The two defaults differ: without a stored value notifications are on, because only '0' turns
  // them off, and sound is off, because only '1' turns it on.
  const isNotifying = useSetting('notifyEnabled') !== '0'
  const isSounding = useSetting('soundEnabled') === '1'
  const [opensAtLogin, changeLoginItem] = useLoginItem(isShown)

  return (
    <>
      <Card title="通用">
        <FormRow label="开机自启">
          <Switch isOn={opensAtLogin} onChange={changeLoginItem} />
        </FormRow>
        <FormRow
          label="消息通知"
          id="setting-notify"
          hint="自动化运行后，或者窗口不在最前面时，任务结束了、有事要问你，用系统通知告诉你"
        >
          <Switch
            isOn={isNotifying}
            onChange={(isOn) => {
              setSetting('notifyEnabled', isOn ? '1' : '0')
              if (isOn) allowNotifications()
            }}
          />
        </FormRow>
        <FormRow label="声音提示" id="setting-sound" hint="有这些事时响一声">
          <Switch isOn={isSounding} onChange={(isOn) => setSetting('soundEnabled', isOn ? '1' : '0')} />
        </FormRow>
      </Card>
      <Card title="智能体">
        <SandboxRow isShown={isShown} />
      </Card>
      <Card title="外观">
        <FormRow label="主题">
          <Select options={UI_THEMES} value={theme} onChange={applyUiTheme} />
        </FormRow>
        <FormRow label="字体大小">
          <Select options={UI_FONT_SCALES} value={fontScale} onChange={applyUiFontScale} />
        </FormRow>
        <FormRow label="显示小栖">
          <Switch isOn={useMascotShown()} onChange={showMascot} />
        </FormRow>
        <FormRow label="文件树图标主题">
          <Select options={FILE_ICON_THEMES} value={useIconTheme()} onChange={setIconTheme} />
        </FormRow>
        <FormRow label="编辑器代码主题">
          <Select
            options={EDITOR_THEME_CHOICES}
            value={useEditorThemeChoice()}
            onChange={chooseEditorTheme}
          />
        </FormRow>
      </Card>
      <Card title="代理">
        <ProxyRow />
      </Card>
    </>
  )
}

/**
 * Draws nothing until the host has answered, so the row doesn't show a guessed state.
 */
function SandboxRow({ isShown }: { isShown: boolean }) {
  const [state, setState] = useState<SandboxState>()
  useEffect(() => {
    // A failed request is ignored: the row keeps the state it had, or stays hidden if there was
    // none.
    if (isShown) window.hostApi?.appSettings.getSandbox().then(setState, () => {})
  }, [isShown])
  if (!state) return null
  const change = (isOn: boolean) => {
    // Moves the switch before the host has answered, so that it reacts to the click without delay.
    setState({ ...state, isOn })
    // The state the host returns replaces the assumed one. On failure, the state captured at the
    // time of the click is put back.
    window.hostApi?.appSettings.setSandbox(isOn).then(setState, () => setState(state))
  }
  return (
    <FormRow
      label="命令沙箱"
      id="setting-sandbox"
      hint={
        state.isAvailable
          ? '命令只能改动任务的文件夹、临时文件和缓存，也读不到 SSH 密钥等私密文件；需要更多时先问你'
          : '这台电脑的系统不支持沙箱。命令照常运行，可能造成损失的仍会先问你'
      }
    >
      {state.isAvailable ? <Switch isOn={state.isOn} onChange={change} /> : '不可用'}
    </FormRow>
  )
}

function ProxyRow() {
  const stored = useSetting('httpProxy') ?? ''
  // Undefined means that nothing is being edited and the field shows the stored address. An
  // emptied field is '' instead, which counts as input and is checked and stored like any other
  // text.
  const [typed, setTyped] = useState<string>()
  const [isWrong, setWrong] = useState(false)

  // Check the address when the user has finished typing, since a part of it may be valid too. Only an
  // accepted one is stored.
  const finish = async () => {
    const text = typed?.trim()
    // Leaving the field without having typed sends nothing to the host.
    if (text === undefined) return
    // Only false counts as refused, and a failed call is turned into false. Without a host API the
    // result is undefined, so the address is stored without a check.
    const isAccepted = await window.hostApi?.appSettings.setProxy(text).catch(() => false)
    setWrong(isAccepted === false)
    // After a refusal the typed text stays in the field to be corrected, and the stored address is
    // unchanged.
    if (isAccepted === false) return
    // Stored before the typed text is dropped, so the field passes straight from the typed address
    // to the same stored one and doesn't flash the old value.
    setSetting('httpProxy', text)
    setTyped((now) => (now?.trim() === text ? undefined : now)) // keeps what was typed meanwhile
  }
  return (
    <FormRow
      label="HTTP 代理"
      hint={
        isWrong ? (
          <span className="settings-error" ref={scrollThere}>
            {typed?.includes('@')
              ? '不能使用带用户名和密码的代理，仍按原来的方式连接'
              : '无法识别这个代理地址，仍按原来的方式连接'}
          </span>
        ) : (
          '留空则直接连接'
        )
      }
    >
      <TextField
        spellCheck={false}
        placeholder="http://127.0.0.1:7890"
        aria-invalid={isWrong}
        value={typed ?? stored}
        onBlur={() => void finish()}
        onKeyDown={onEnter(finish)}
        onChange={(text) => {
          setTyped(text)
          // The error belonged to the former text, so it disappears until the next check.
          setWrong(false)
        }}
      />
    </FormRow>
  )
}

/** In a small window, the line may be outside the visible area. */
const scrollThere = (line: HTMLElement | null) => line?.scrollIntoView({ block: 'nearest' })

/**
 * Whether the program starts with the system. If the system
 * rejects a change, the switch returns to its old position.
 */
function useLoginItem(isShown: boolean) {
  // Shows off until the host has answered.
  const [isOn, setOn] = useState(false)
  useEffect(() => {
    // Asks again each time the tab is shown, because the tab stays mounted while hidden and the
    // setting may have been changed outside the program.
    if (isShown) window.hostApi?.appSettings.getLoginItem().then(setOn, () => {})
  }, [isShown])
  const change = (wanted: boolean) => {
    setOn(wanted)
    // The host's answer wins over the wanted value: if it resolves to false after true was
    // requested, the switch goes back as well.
    window.hostApi?.appSettings.setLoginItem(wanted).then(setOn, () => setOn(!wanted))
  }
  return [isOn, change] as const
}

/**
 * Subscribes to the settings as a whole but reads one key, so a component renders again only if
 * the value of its own key differs.
 */
const useSetting = (key: string) => useSyncExternalStore(subscribeSettings, () => getSetting(key))
