import { useRef } from 'react';
import { useInertSiblings } from '../../base/hooks/use-inert-siblings';
import { useObservable } from '../../base/hooks/use-observable';
import { isSwitchingGroup } from '../../navigation/switch-group';

/** Covers the window until the reload: what is on show belongs to one group, and would write into another. */
export function SwitchingCover() {
  return useObservable(isSwitchingGroup)[0] ? <Cover /> : null;
}

function Cover() {
  const cover = useRef<HTMLDivElement>(null);
  useInertSiblings(cover);
  return (
    <div ref={cover} className="orvel-switching-cover" role="status">
      <span className="spinner-border text-primary" aria-hidden />
      Switching group...
    </div>
  );
}
