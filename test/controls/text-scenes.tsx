/*
 * Shows the text controls as scenes that a test can drive. The two editors hold their value in an
 * observable and hook themselves to the shared probe: act lets the test change the value from
 * outside, and tell records what comes back. The view just renders its props.
 */
import { useEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import type { IOSchema } from '../../sdk/data/tools/tools';
import { observable } from '../../sdk/events/observable';
import { useObservableState } from '../../ui/base/hooks/use-observable';
import { IOSchemaEditor } from '../../ui/editor/io-schema-editor';
import { MarkdownEditorInline } from '../../ui/editor/markdown-editor';
import type { MarkdownEditorProps } from '../../ui/editor/rich-text-editor';
import {
  MarkdownWithMentions,
  type MarkdownWithMentionsProps,
} from '../../ui/mentions/markdown-with-mentions';
import { probe, tell } from './probe';

type EditorSceneProps = Omit<MarkdownEditorProps, 'value'> & {
  text?: string;
  /** The owner takes Enter. */
  sends?: boolean;
  top?: number;
};

export function Editor({ text = '', sends, top, ...props }: EditorSceneProps) {
  const [value, setValue] = useState(() => observable(text));
  // Swaps in a new observable with the same text, as an owner might. It is wrapped in a function
  // because an observable is callable itself, and React would call it as an updater.
  probe.act = () => flushSync(() => setValue(() => observable(value())));
  const [effects] = useState(() => ({
    onKeyDown({ key }: KeyboardEvent) {
      if (sends && key === 'Enter') tell(value());
      return sends && key === 'Enter';
    },
  }));
  // Runs at each render, so after act the probe holds the new observable.
  Object.assign(probe, { markdown: value, effects });
  const pin = { title: 'Pin', iconClass: 'bi bi-pin', onClick: () => tell('pinned') };
  return (
    <>
      <input aria-label="Elsewhere" className="form-control mb-2" style={{ marginTop: top }} />
      <MarkdownEditorInline value={value} effects={effects} topRightControls={[pin]} {...props} />
      <input aria-label="Below" className="form-control mt-2" />
    </>
  );
}

export function View(props: MarkdownWithMentionsProps) {
  return <MarkdownWithMentions {...props} />;
}

export function Schema({ schema }: { schema: Partial<IOSchema> }) {
  const held = useObservableState(schema as IOSchema, true);
  useEffect(() => {
    probe.act = (next) => held(next as IOSchema);
    // Disposing is the effect's cleanup, so a scene that has gone tells nothing more.
    return held.subscribe(tell).dispose;
  }, [held]);
  return <IOSchemaEditor ioSchema={held} simpleValueName="value" />;
}
