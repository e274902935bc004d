import { Spinner } from '../controls/Spinner'

/** Shown while a part of the page is being loaded. */
export const Loading = () => (
  <div className="app-loading">
    <Spinner />
  </div>
)
