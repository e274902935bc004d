import { Icon } from '../../theme/Icon'

/** Explains what stands before it, under the pointer and to those who are read to. */
export const Hint = ({ label, text }: { label: string; text: string }) => (
  <span className="credits-hint" role="img" tabIndex={0} aria-label={label} title={text}>
    <Icon name="Info" size={13} />
  </span>
)
