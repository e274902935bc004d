import { Spinner } from '../controls/Spinner'

/** Stands where a part of the page is still being loaded. */
export const Loading = () => (
  <div className="app-loading">
    <Spinner />
  </div>
)
