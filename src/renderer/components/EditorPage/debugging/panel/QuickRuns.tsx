/*
 * Offers ways to run something without a launch configuration: the active file by its matching
 * program, a web page in the browser, or a typed command in the folder. What is shown follows from
 * the active tab's path alone, and the command is kept only in this component's state.
 */
import { useState } from 'react'
import { fileNameOf, isWebPageFile } from '../../../../fileTypes/fileTypes'
import { Button } from '../../../controls/buttons/Button'
import { openOutside } from '../../../controls/files/openOutside'
import { TextField } from '../../../controls/Fields'
import { onEnter } from '../../../controls/isComposing'
import { useActiveTab } from '../../tabs/useTabs'
import { programFor, runCurrentFile, runInFolder } from '../../terminals/run'

/** Runs the active file, or a command, in a terminal without a launch configuration. */
export function QuickRuns() {
  const path = useActiveTab()?.path
  const [command, setCommand] = useState('')
  const isPage = path !== undefined && isWebPageFile(path)
  // Falsy without a path or a matching program. This and isPage are checked separately, so the
  // hint below appears only if neither offers a button.
  const program = path && programFor(path)
  // Enter calls this too and isn't stopped by the disabled button, so blank input has to be
  // checked here as well.
  const run = () => {
    if (command.trim()) void runInFolder(command.trim())
  }
  return (
    <section className="quick-runs">
      <h3>快捷运行</h3>
      {program && (
        <Button icon="Play" onClick={() => void runCurrentFile()}>
          {program} {fileNameOf(path)}
        </Button>
      )}
      {isPage && (
        <Button icon="Globe" onClick={() => void openOutside(path)}>
          在浏览器中打开
        </Button>
      )}
      {!program && !isPage && (
        <p className="run-empty">
          {path ? '这类文件不能直接运行，可以在下面输入命令' : '打开一个文件查看可用的运行选项'}
        </p>
      )}
      <h3>自定义命令</h3>
      <div>
        <TextField
          aria-label="自定义命令"
          placeholder="输入命令..."
          value={command}
          onChange={setCommand}
          onKeyDown={onEnter(run)}
        />
        <Button disabled={!command.trim()} onClick={run}>
          运行
        </Button>
      </div>
    </section>
  )
}
