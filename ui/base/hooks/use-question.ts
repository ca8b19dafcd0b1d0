import { useState } from 'react';
import { flushSync } from 'react-dom';
import { ask } from '../message-boxes';

/** Asks a question in the midst of work. While `isAsked`, the button that started the work must not look busy. */
export function useQuestion() {
  const [isAsked, setIsAsked] = useState(false);

  async function askMeanwhile(question: string): Promise<boolean> {
    // At once, so that the button has its focus back before the box opens, which returns it there.
    flushSync(() => setIsAsked(true));
    try {
      return await ask(question);
    } finally {
      setIsAsked(false);
    }
  }

  return { isAsked, ask: askMeanwhile };
}
