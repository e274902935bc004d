import { useState, type MouseEvent } from 'react'
import { Icon } from '../../../theme/Icon'

interface PictureProps {
  address: string
  label: string
  width?: string
  height?: string
}

/**
 * A picture from elsewhere is called up only when the user wants to see it: its address could carry off what the agent
 * has read.
 */
export function Picture({ address, label, width, height }: PictureProps) {
  const [isWanted, setWanted] = useState(/^data:image\//i.test(address))
  if (isWanted)
    return <img src={address} alt={label} width={width} height={height} referrerPolicy="no-referrer" />
  if (!/^https?:/i.test(address)) return label || address
  const show = (event: MouseEvent) => {
    event.preventDefault() // it may stand in a link
    setWanted(true)
  }
  return (
    <button type="button" className="markdown-picture" title={`加载图片：${address}`} onClick={show}>
      <Icon name="Image" size={13} />
      {label || '图片'}
    </button>
  )
}
