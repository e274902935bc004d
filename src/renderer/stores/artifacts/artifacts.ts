import { useEffect, useMemo, useSyncExternalStore } from 'react'
import type { ArtifactInfo } from '../../../shared/hostApi/artifact'
import { parseList } from '../../../shared/record'
import { changeSetting, getSetting, subscribeSettings } from '../../storage/settingsDb'
import { forgetPlace } from './artifactPlaces'

const SETTING = 'pending_artifacts_v1'
/** Each holds its whole preview, and every start reads them all. */
const MAX_ARTIFACTS = 200

/** A file that a task or a chat produced, as the artifacts panel lists it. */
export interface ChatArtifact extends Partial<ArtifactInfo> {
  id: string
}

/** The generated files, kept over restarts. */
export function useArtifacts(): ChatArtifact[] {
  const stored = useSyncExternalStore(subscribeSettings, () => getSetting(SETTING))
  useEffect(
    () =>
      window.hostApi?.artifact.onGenerated((info) => {
        void changeSetting(SETTING, (stored) => JSON.stringify(withArtifact(readArtifacts(stored), info)))
        void forgetPlace(info.path)
      }),
    [],
  )
  return useMemo(() => readArtifacts(stored), [stored])
}

/** Those of a conversation. */
export const artifactsOf = (id: string): ChatArtifact[] =>
  readArtifacts(getSetting(SETTING)).filter(({ conversationId }) => conversationId === id)

export function withArtifact(artifacts: ChatArtifact[], info: ArtifactInfo): ChatArtifact[] {
  if (!info.path && info.type !== 'image') return artifacts
  const at = info.path ? artifacts.findIndex(({ path }) => path === info.path) : -1
  if (at >= 0) return artifacts.with(at, { ...artifacts[at]!, ...info })
  const lastNumber = Math.max(0, ...artifacts.map(({ id }) => Number(/^art-(\d+)$/.exec(id)?.[1] ?? 0)))
  return [...artifacts, { id: `art-${lastNumber + 1}`, ...info }].slice(-MAX_ARTIFACTS)
}

const readArtifacts = (stored: string | null) => parseList(stored) as ChatArtifact[]
