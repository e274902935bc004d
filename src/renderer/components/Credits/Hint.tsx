import { Icon } from '../../theme/Icon'

/** An icon with an explanation, shown on hover and read by screen readers. */
export const Hint = ({ label, text }: { label: string; text: string }) => (
  <span className="credits-hint" role="img" tabIndex={0} aria-label={label} title={text}>
    <Icon name="Info" size={13} />
  </span>
)
