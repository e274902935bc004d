/*
 * Holds the application settings in a zustand store whose setters are generated from the table of
 * defaults. A setter brings a number within its limits and updates the store, and for the three
 * typing settings it also writes them to the settings database as one JSON record. That record is
 * read when the store is created and again at each notice from the database. The tables and
 * keptSettings' constants must stay above the store, because creating it uses them at once.
 */
import { create } from 'zustand'
import { parseRecord } from '../../shared/record'
import { getSetting, setSetting, subscribeSettings } from '../storage/settingsDb'

/**
 * A new entry here gets its type and its setter without further code. A numeric one also needs an
 * entry in the limits if its range matters.
 */
const defaults = {
  language: 'zh-CN',
  autoUpdate: true,
  telemetryEnabled: false,
  editorFontSize: 14,
  editorTabSize: 2,
  editorWordWrap: 'off',
  editorMinimap: true,
  editorRenderWhitespace: 'selection',
  editorBracketPairColorization: true,
  editorFormatOnSave: false,
  editorAutoSaveDelay: 1000,
  aiAutoSuggest: true,
  aiDefaultModel: '',
  aiTemperature: 0.7,
  aiMaxTokens: 4096,
  aiContextLines: 50,
  terminalFontSize: 13,
  terminalCursorBlink: true,
  terminalScrollback: 5000,
  terminalShellPath: '',
  /** Characters per frame while an answer is streaming, and after it is complete. */
  typingNormalSpeed: 1.5,
  typingAcceleratedSpeed: 10,
  typingIntervalMs: 18,
}
/**
 * The defaults aren't declared as const, so the types are wide: editorWordWrap is any string, not
 * just 'off'.
 */
type AppSettings = typeof defaults
type SettingName = keyof AppSettings

/**
 * Both ends are included, and Infinity means that there is no upper limit. Settings without an
 * entry are taken as they are.
 */
const limits: Partial<Record<SettingName, [least: number, most: number]>> = {
  editorFontSize: [8, 48],
  editorTabSize: [1, 8],
  editorAutoSaveDelay: [0, Infinity],
  aiTemperature: [0, 2],
  aiMaxTokens: [256, 128_000],
  aiContextLines: [0, Infinity],
  terminalFontSize: [8, 48],
  terminalScrollback: [100, Infinity],
  typingNormalSpeed: [0.3, 10],
  typingAcceleratedSpeed: [2, 60],
  typingIntervalMs: [3, 200],
}

/**
 * Derives the setter names and their value types, so that editorTabSize gives
 * setEditorTabSize(value: number).
 */
type Setters = {
  [Name in SettingName as `set${Capitalize<Name>}`]: (value: AppSettings[Name]) => void
}
interface SettingsView {
  activeSection: string
  setActiveSection(id: string): void
  resetAll(): void
}

/** The settings that are stored. The user can change them on the settings page. */
const KEPT: SettingName[] = ['typingNormalSpeed', 'typingAcceleratedSpeed', 'typingIntervalMs']
const KEY = 'typewriter'

/**
 * Names that are missing or not numeric are left out instead of being set to undefined, so
 * spreading the result over the defaults or the current state leaves those values alone. The
 * limits are applied here too, since the stored text may hold anything: a stored interval of 1 is
 * read as 3.
 */
function keptSettings(): Partial<AppSettings> {
  const kept = parseRecord(getSetting(KEY)) ?? {}
  const numbers = KEPT.filter((name) => typeof kept[name] === 'number')
  return Object.fromEntries(numbers.map((name) => [name, withinLimits(name, kept[name])]))
}

/**
 * Writes all the kept settings each time, because the record is replaced as a whole.
 */
function keep(settings: AppSettings): void {
  setSetting(KEY, JSON.stringify(Object.fromEntries(KEPT.map((name) => [name, settings[name]]))))
}

/** The page's settings, with a setter for each, such as `setEditorFontSize`. Most are reset at each start. */
export const useAppSettingsStore = create<AppSettings & Setters & SettingsView>()((set, get) => {
  // The names built here must match the Setters type. The cast further down hides a mismatch from
  // the type checker.
  const setters = Object.keys(defaults).map((name) => [
    `set${name[0]?.toUpperCase()}${name.slice(1)}`,
    (value: unknown) => {
      set({ [name]: withinLimits(name as SettingName, value) })
      // This has to come after set, so that get() returns the new value and the limited one is
      // stored.
      if (KEPT.includes(name as SettingName)) keep(get())
    },
  ])
  return {
    ...defaults,
    ...keptSettings(),
    ...(Object.fromEntries(setters) as Setters),
    activeSection: 'general',
    setActiveSection: (id) => set({ activeSection: id }),
    resetAll: () => {
      // zustand merges this into the state, so the setters and activeSection stay.
      set(defaults)
      keep(defaults)
    },
  }
})

// Uses setState and not the setters, so taking over a stored value doesn't write it again.
subscribeSettings(() => useAppSettingsStore.setState(keptSettings()))

/**
 * Limits numbers only, and passes other values through. For example, a font size of 100 becomes
 * min(48, max(8, 100)) = 48.
 */
function withinLimits(name: SettingName, value: unknown): unknown {
  const limit = limits[name]
  return limit && typeof value === 'number' ? Math.min(limit[1], Math.max(limit[0], value)) : value
}
