import Input from 'antd/es/input'
import Select from 'antd/es/select'
import Switch from 'antd/es/switch'
import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { getSetting, setSetting, subscribeSettings } from '../../storage/settingsDb'
import {
  applyUiFontScale,
  applyUiTheme,
  getUiFontScale,
  UI_FONT_SCALES,
  UI_THEMES,
  useUiTheme,
} from '../../stores/uiTheme'
import { SettingCard, SettingRow } from '../controls/SettingRow'

export function SystemTab({ isShown }: { isShown: boolean }) {
  const theme = useUiTheme()
  const fontScale = useSyncExternalStore(subscribeSettings, getUiFontScale)
  const isNotifying = useSetting('notifyEnabled') !== '0'
  const [opensAtLogin, changeLoginItem] = useLoginItem(isShown)

  return (
    <>
      <SettingCard title="通用">
        <SettingRow label="开机自启" htmlFor="setting-login-item">
          <Switch id="setting-login-item" checked={opensAtLogin} onChange={changeLoginItem} />
        </SettingRow>
        <SettingRow label="消息通知" htmlFor="setting-notify">
          <Switch
            id="setting-notify"
            checked={isNotifying}
            onChange={(on) => setSetting('notifyEnabled', on ? '1' : '0')}
          />
        </SettingRow>
      </SettingCard>
      <SettingCard title="外观">
        <SettingRow label="主题" htmlFor="setting-theme">
          <Select id="setting-theme" value={theme} options={optionsOf(UI_THEMES)} onChange={applyUiTheme} />
        </SettingRow>
        <SettingRow label="字体大小" htmlFor="setting-font-scale">
          <Select
            id="setting-font-scale"
            value={fontScale}
            options={optionsOf(UI_FONT_SCALES)}
            onChange={applyUiFontScale}
          />
        </SettingRow>
      </SettingCard>
      <SettingCard title="代理">
        <ProxyRow />
      </SettingCard>
    </>
  )
}

function ProxyRow() {
  const rules = useSetting('httpProxy') ?? ''
  const [isRefused, setRefused] = useState(false)
  const [isTyping, setTyping] = useState(false)
  const newest = useRef(rules)

  const change = async (text: string) => {
    newest.current = text
    setSetting('httpProxy', text)
    const isTaken = await window.hostApi?.appSettings.setProxy(text).catch(() => false)
    if (newest.current === text) setRefused(isTaken === false)
  }
  const isWrong = isRefused && !isTyping
  return (
    <SettingRow
      label="HTTP 代理"
      htmlFor="setting-proxy"
      hint={
        isWrong ? (
          <span className="setting-error">无法识别这个代理地址，仍按原来的方式连接</span>
        ) : (
          '留空则直接连接'
        )
      }
    >
      <Input
        id="setting-proxy"
        spellCheck={false}
        placeholder="http://127.0.0.1:7890"
        status={isWrong ? 'error' : undefined}
        value={rules}
        onFocus={() => setTyping(true)}
        onBlur={() => setTyping(false)}
        onChange={(event) => void change(event.target.value)}
      />
    </SettingRow>
  )
}

/** The system decides: a change that it refuses flips back. */
function useLoginItem(isShown: boolean) {
  const [isOn, setOn] = useState(false)
  useEffect(() => {
    if (isShown) window.hostApi?.appSettings.getLoginItem().then(setOn, () => {})
  }, [isShown])
  const change = (wanted: boolean) => {
    setOn(wanted)
    window.hostApi?.appSettings.setLoginItem(wanted).then(setOn, () => setOn(!wanted))
  }
  return [isOn, change] as const
}

const useSetting = (key: string) => useSyncExternalStore(subscribeSettings, () => getSetting(key))

const optionsOf = <Id extends string>(entries: readonly { id: Id; label: string }[]) =>
  entries.map(({ id, label }) => ({ value: id, label }))
