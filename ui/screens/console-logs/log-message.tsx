/*
 * Draws a log row's message, with its context and stack trace folded beneath it. Both go through
 * one helper, so they wrap and limit their height alike; the context is first turned into indented
 * JSON text.
 */
import { memo } from 'react';
import type { ConsoleLog } from '../../../sdk/logging/console-logs-table';
import { fromJSONString, toJSON } from '../../../sdk/util/serial-json';

export interface LogMessageProps {
  log: ConsoleLog;
  /**
   * Limits each opened section; when absent, a section is as tall as its text.
   */
  sectionMaxHeightPx?: number;
}

const WRAPPING = { overflowWrap: 'anywhere', whiteSpace: 'pre-wrap' } as const;

/** A row's message, and under it whatever more the row holds. */
export const LogMessage = memo(function LogMessage({ log, sectionMaxHeightPx }: LogMessageProps) {
  const section = (title: string, className: string, text: string) => (
    <details>
      <summary className={`small ${className}`} style={{ width: 'fit-content' }}>
        {title}
      </summary>
      <pre className="my-1" style={{ ...WRAPPING, maxHeight: sectionMaxHeightPx }}>
        {text}
      </pre>
    </details>
  );
  return (
    <>
      <div style={WRAPPING}>{log.message}</div>
      {log.context && section('Context', 'text-body-secondary', contextToText(log.context))}
      {log.stackTrace && section('Stack Trace', 'text-danger-emphasis', log.stackTrace)}
    </>
  );
});

function contextToText(context: unknown): string {
  try {
    // If parsing or converting throws, the catch prints the context as it came, so a string
    // appears in quotes.
    const value = typeof context === 'string' ? fromJSONString(context) : context;
    return JSON.stringify(toJSON(value), null, 2);
  } catch {
    return JSON.stringify(context);
  }
}
