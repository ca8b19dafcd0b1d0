import { LoadingIndicator } from '../loading-indicator';

const STYLE = { height: 200 };

/** For a `LazyList` that fills a screen: room below it, so that nothing covers its last rows. */
export const tallFoot = {
  loadingIndicator: (
    <div className="d-flex align-items-center justify-content-center" style={STYLE}>
      <LoadingIndicator />
    </div>
  ),
  endOfList: <div style={STYLE} />,
};
