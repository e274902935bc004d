/*
 * Wraps a single Monaco editor that is created on mounting and then shows whichever model the
 * store has open. Switching files swaps the model and keeps the editor. With no model, the
 * editor's element is hidden and a hint takes its place.
 */
import { useEffect, useRef } from 'react'
import { addToAiChatAction } from '../../CodeEditor/addToChat'
import { editorOptions } from '../../CodeEditor/editorOptions'
import { monaco } from '../../CodeEditor/monaco'
import { Button } from '../../controls/buttons/Button'
import { EmptyState } from '../../controls/lists/EmptyState'
import { loadAgentSettings } from './openFile'
import { useAgentFiles } from './useAgentFiles'
import './completion'

/**
 * Kept outside the component so that showLine can be called from the status bar. This allows for
 * only one mounted TextEditor at a time.
 */
let editor: monaco.editor.IStandaloneCodeEditor | undefined

export function showLine(line: number): void {
  editor?.setPosition({ lineNumber: line, column: 1 })
  editor?.revealLineInCenterIfOutsideViewport(line)
  editor?.focus()
}

export function TextEditor() {
  const model = useAgentFiles(({ open }) => open?.model)
  const host = useRef<HTMLDivElement>(null)
  useEffect(() => {
    editor = monaco.editor.create(host.current!, {
      ...editorOptions,
      fontSize: 13,
      glyphMargin: false,
      minimap: { enabled: false },
      wordWrap: 'on',
      quickSuggestions: { other: true, strings: true }, // in YAML, a partly typed key is a string
    })
    // The callback reads the store when the action is used, so it names the file open at that
    // moment and not the one from mounting.
    addToAiChatAction(editor, () => {
      const { open } = useAgentFiles.getState()
      return { name: open?.fileName ?? 'untitled', path: open?.path ?? '' }
    })
    return () => editor?.dispose()
  }, [])
  // Must stay below the effect that creates the editor, because effects run in order and the first
  // model needs an editor to go to. Null detaches the old model when the file is closed.
  useEffect(() => {
    editor?.setModel(model ?? null)
    if (model) editor?.focus()
  }, [model])
  return (
    <div className="agent-files-text">
      <OtherSettings />
      {/* The second class gives the editor's context menu its colours. */}
      <div ref={host} className="monaco-component" hidden={!model} />
      {!model && (
        <EmptyState
          icon="FileCode"
          title="从左侧选择一个 .vesk 文件开始编辑"
          hint="支持语法高亮、字段自动补全、实时校验、保存时自动同步到智能体列表"
        />
      )}
    </div>
  )
}

/** Offers to load the agent's current settings if they have changed since the file was saved. */
function OtherSettings() {
  // The store's current is set only while the listed agent differs from the file.
  const isOther = useAgentFiles(({ current }) => current !== undefined)
  if (!isOther) return null
  return (
    <div className="agent-files-other" role="status">
      <span>智能体列表里的同名智能体与此文件不同，保存后以文件为准。</span>
      <Button kind="quiet" onClick={loadAgentSettings}>
        载入列表里的设置
      </Button>
    </div>
  )
}
