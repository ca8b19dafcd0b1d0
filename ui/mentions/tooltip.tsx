/*
 * Fills a popover with markdown read through `useObservable`, or with React content given in its
 * place, and passes the remaining props on to the popover.
 */
import type { ReactNode } from 'react';
import type { Live } from '../base/hooks/use-live-value';
import { useObservable } from '../base/hooks/use-observable';
import { Popover, type PopoverProps } from '../components/popover';
import { MarkdownWithMentions } from './markdown-with-mentions';

export interface TooltipProps extends Omit<PopoverProps, 'children'> {
  markdownContent?: Live<string | undefined>;
  /** Shown in place of the markdown. */
  genericContent?: ReactNode;
}

/** An explanation that opens beside an information icon. */
export function Tooltip({ markdownContent, genericContent, ...popoverProps }: TooltipProps) {
  // Called even when `genericContent` takes its place, since hooks must run on every render.
  const [markdown] = useObservable(markdownContent);
  return (
    <Popover {...popoverProps}>
      {genericContent ?? <MarkdownWithMentions content={markdown} />}
    </Popover>
  );
}
