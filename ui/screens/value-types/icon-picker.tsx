/*
 * Edits an icon class held in an observable. Typing calls the observable with the new text, and
 * the input and the preview both redraw from its value; storing it is left to whoever owns the
 * observable.
 */
import type { Observable } from '../../../sdk/events/observable';
import { useObservable } from '../../base/hooks/use-observable';
import { glyphOf, Icon } from '../../components/icon';
import { Input } from '../../components/input';

/** A field for a class of the icon font, beside the icon that it names. */
export function IconPicker({ icon, id }: { icon: Observable<string | undefined>; id?: string }) {
  // Subscribes, so that changes made elsewhere show here as well.
  const [iconClass] = useObservable(icon);
  return (
    <div className="d-flex align-items-center gap-2">
      <Input
        id={id}
        className="form-control"
        placeholder="icon class"
        title="Icon"
        spellCheck={false}
        value={iconClass}
        onChange={({ target }) => icon(target.value)}
      />
      <span className="flex-shrink-0 fs-5" style={{ width: 22 }} aria-hidden>
        <Icon name={glyphOf(iconClass)} />
      </span>
    </div>
  );
}
