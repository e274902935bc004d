import { join } from 'node:path'
import type { SandboxState } from '../../../../shared/hostApi/shell'
import { isRecord } from '../../../../shared/record'
import { readJsonSync, writeJson } from '../../../base/files/jsonFile'
import { userDataFolder } from '../../../base/program/appFolders'
import { isSandboxSupported } from './landlock'

let isWanted: boolean | undefined
let state: SandboxState | undefined

/** Returns whether the sandbox for the agent's commands is enabled, and whether this system supports it. */
export async function sandboxState(): Promise<SandboxState> {
  isWanted ??= readJsonSync(settingFile(), isSetting)?.isOn ?? true
  const isAvailable = await isSandboxSupported()
  return (state = { isAvailable, isOn: isAvailable && isWanted })
}

/** Returns the last known state synchronously. False until it is known. */
export function isSandboxOn(): boolean {
  return state?.isOn ?? false
}

/** Enables or disables the sandbox for all commands that start from now on. */
export async function switchSandbox(isOn: boolean): Promise<SandboxState> {
  await writeJson(settingFile(), { isOn })
  isWanted = isOn
  return sandboxState()
}

const settingFile = () => join(userDataFolder(), 'sandbox.json')

function isSetting(value: unknown): value is { isOn: boolean } {
  return isRecord(value) && typeof value.isOn === 'boolean'
}
