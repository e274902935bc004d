/*
 * Builds an Ant Design theme from the page's CSS variables and applies it, with Chinese texts, to
 * whatever it wraps. The values are read from the root element while rendering, so the variables
 * of the new theme must already be in force there when the theme's name changes.
 */
import ConfigProvider from 'antd/es/config-provider'
import zhCN from 'antd/es/locale/zh_CN'
import theme from 'antd/es/theme'
import type { ThemeConfig } from 'antd'
import { useMemo, type ReactNode } from 'react'
import { useUiTheme, type UiTheme } from '../../stores/uiTheme'

/** Dresses the component kit in the theme's own colours. Stands in each dialog: the first picture needs no kit. */
export function ThemeProvider({ children }: { children: ReactNode }) {
  const uiTheme = useUiTheme()
  // Reading computed styles is kept to changes of the theme's name; a variable that changes alone
  // isn't noticed.
  const config = useMemo(() => kitTheme(uiTheme), [uiTheme])
  return (
    <ConfigProvider
      theme={config}
      locale={zhCN}
      button={{ autoInsertSpace: false }}
      modal={{ styles: { container: { border: '1px solid var(--bd)' } } }}
    >
      {children}
    </ConfigProvider>
  )
}

/**
 * The kit calculates further shades from its base colours in script, so these are passed as
 * resolved values instead of var() references. Each theme but "light" uses the dark algorithm. The
 * radius must be a number, so parseInt drops the unit: "6px" becomes 6.
 */
function kitTheme(uiTheme: UiTheme): ThemeConfig {
  const styles = getComputedStyle(document.documentElement)
  const value = (variable: string) => styles.getPropertyValue(variable).trim()
  return {
    algorithm: uiTheme === 'light' ? theme.defaultAlgorithm : theme.darkAlgorithm,
    hashed: false,
    token: {
      colorPrimary: value('--ac'),
      colorInfo: value('--ac'),
      colorLink: value('--a2'),
      colorSuccess: value('--gr'),
      colorError: value('--danger'),
      colorBgBase: value('--bg'),
      colorBgContainer: value('--card'),
      colorBgElevated: value('--card'),
      colorBorder: value('--field-bd'),
      colorBorderSecondary: value('--bd'),
      colorTextBase: value('--t'),
      colorText: value('--t'),
      colorTextSecondary: value('--ts'),
      colorTextDescription: value('--ts'),
      colorTextPlaceholder: 'color-mix(in srgb, var(--ts) 70%, transparent)',
      colorTextDisabled: 'color-mix(in srgb, var(--ts) 60%, transparent)',
      colorTextLightSolid: value('--on-ac'),
      boxShadow: value('--shadow'),
      boxShadowSecondary: value('--shadow'),
      borderRadius: Number.parseInt(value('--rs'), 10),
      controlHeight: 32,
      fontFamily: value('--font'),
      fontFamilyCode: value('--mono'),
      fontSize: 13,
      motionUnit: 0.06, // dialogs and lists come a little quicker than the kit's own
    },
  }
}
