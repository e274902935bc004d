/*
 * Sums up the open file's errors and the last action in one line, and takes the user to the first
 * error on a click.
 */
import { showLine } from './TextEditor'
import { useAgentFiles } from './useAgentFiles'

/** The status bar of the file editor: errors, and the result of the last action. */
export function FileStatus() {
  const { open, errors, lspCount, statusText } = useAgentFiles()
  const [first] = errors
  // Two errors of our own and one from the language server give 3; only 0 counts as valid.
  const count = errors.length + lspCount
  return (
    <footer className="agent-files-status">
      {open && <span data-sound={count === 0}>{count > 0 ? `✗ ${count} 个错误` : '✓ 配置有效'}</span>}
      {first && (
        <button type="button" title={first.message} onClick={() => showLine(first.line)}>
          L{first.line}: {first.message}
        </button>
      )}
      {lspCount > 0 && <span title="来自 yaml-language-server">LSP: {lspCount} 个诊断</span>}
      <span role="status">{statusText}</span>
      <span>{open?.fileName ?? '未选择文件'} · UTF-8</span>
    </footer>
  )
}
