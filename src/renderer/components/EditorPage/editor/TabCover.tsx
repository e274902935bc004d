/*
 * Draws what lies over the text editor for a tab that isn't text. The tab's kind decides: images
 * and binary files are drawn here, and any other kind is taken for an extension, whose page is
 * loaded on demand.
 */
import { lazy, Suspense, useState } from 'react'
import { Button } from '../../controls/buttons/Button'
import { FileIcon } from '../../controls/files/FileIcon'
import { openOutside, showInFolder } from '../../controls/files/openOutside'
import { extensionIdOf } from '../extensions/openExtension'
import type { EditorTab } from '../tabs/useTabs'

/**
 * lazy expects a default export, so the named one is wrapped. The import runs when an extension
 * tab is first shown.
 */
const ExtensionDetail = lazy(async () => ({
  default: (await import('../extensions/market/ExtensionDetail')).ExtensionDetail,
}))

/** Covers the text editor for tabs that aren't text, such as images. */
export function TabCover({ tab }: { tab: EditorTab }) {
  if (tab.kind === 'image') return <Picture {...tab} />
  if (tab.kind === 'binary') return <Binary {...tab} />
  return (
    <Suspense>
      <ExtensionDetail key={tab.id} id={extensionIdOf(tab.id)} />
    </Suspense>
  )
}

function Picture({ name, dataUrl }: EditorTab) {
  // Holds the URL that failed instead of a flag, so another image shown by the same component is
  // still tried.
  const [broken, setBroken] = useState<string>()
  return (
    <div className="editor-picture">
      {dataUrl && dataUrl !== broken ? (
        <img src={dataUrl} alt={name} draggable={false} onError={() => setBroken(dataUrl)} />
      ) : (
        '图片加载失败'
      )}
    </div>
  )
}

/**
 * The buttons need a file on disk, so they are left out for a tab without a path.
 */
const Binary = ({ name, notice, path }: EditorTab) => (
  <div className="editor-binary">
    <FileIcon name={name} size={44} />
    <h2>{name}</h2>
    <p>{notice}</p>
    {path && (
      <footer>
        <Button kind="primary" onClick={() => void openOutside(path)}>
          用系统默认应用打开
        </Button>
        <Button onClick={() => void showInFolder(path)}>在文件夹中显示</Button>
      </footer>
    )}
  </div>
)
