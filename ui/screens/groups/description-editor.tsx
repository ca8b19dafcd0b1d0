import { useCallback, useMemo, useRef } from 'react';
import type { Group } from '../../../sdk/data/groups/groups';
import { computed } from '../../../sdk/events/observable';
import type { EditableDoc } from '../../../sdk/orm/table/editable-doc';
import { useSubscription } from '../../base/hooks/use-subscription';
import { MarkdownEditorInline } from '../../editor/markdown-editor';

/**
 * The editor writes whatever it loads back in its own form. Taken for an edit, that would be saved
 * over another Admin's newer text, so its writes count only once the user has touched it.
 */
export function DescriptionEditor({ doc }: { doc: EditableDoc<Group> }) {
  const isTouched = useRef(false);
  const value = useMemo(
    () =>
      computed({
        read: () => doc.qs.description(),
        write(markdown) {
          if (isTouched.current) doc.qs.description(markdown);
        },
      }),
    [doc],
  );
  const startAfreshOnLoad = useCallback((changeCount: number) => {
    if (changeCount === 0) isTouched.current = false;
  }, []);
  useSubscription(doc.q, startAfreshOnLoad);

  function touch(): void {
    isTouched.current = true;
  }

  return (
    <div
      onFocusCapture={touch}
      onPointerDownCapture={touch}
      onKeyDownCapture={touch}
      onDropCapture={touch}
    >
      <MarkdownEditorInline value={value} groupId={doc.groupId} label="Description" />
    </div>
  );
}
