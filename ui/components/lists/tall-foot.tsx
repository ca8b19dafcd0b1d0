import { LoadingIndicator } from '../loading-indicator';

const STYLE = { height: 200 };

/** Room below a `LazyList` that fills a screen, so that nothing covers its last rows. */
export const tallFoot = {
  loadingIndicator: (
    <div className="d-flex align-items-center justify-content-center" style={STYLE}>
      <LoadingIndicator />
    </div>
  ),
  endOfList: <div style={STYLE} />,
};
