import { useState, type MouseEvent } from 'react'
import { Icon } from '../../../theme/Icon'

interface PictureProps {
  address: string
  label: string
  width?: string
  height?: string
}

/**
 * An image. Remote images are only loaded after a click, because their address could send data that the agent
 * has read to a stranger.
 */
export function Picture({ address, label, width, height }: PictureProps) {
  const [isWanted, setWanted] = useState(/^data:image\//i.test(address))
  if (isWanted)
    return <img src={address} alt={label} width={width} height={height} referrerPolicy="no-referrer" />
  if (!/^https?:/i.test(address)) return label || address
  const show = (event: MouseEvent) => {
    event.preventDefault() // the image may be inside a link
    setWanted(true)
  }
  return (
    <button type="button" className="markdown-picture" title={`加载图片：${address}`} onClick={show}>
      <Icon name="Image" size={13} />
      {label || '图片'}
    </button>
  )
}
