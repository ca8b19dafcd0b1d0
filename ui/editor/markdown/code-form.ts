import { CODE, type MultilineElementTransformer } from '@lexical/markdown';
import { $getState, $setState, createState } from 'lexical';
import { LIST_CODE_INDENTATION } from './indented-code';

const isInListState = createState('isInList', { parse: Boolean });

/** Code between fences. The library's form takes the language of "``` sh" for code, and ends a list at its code. */
export const FENCED_CODE: MultilineElementTransformer = {
  ...CODE,
  regExpStart: /^([ \t]*`{3,})[ \t]*([^\s`]+)?[ \t]?/,

  handleImportAfterStartMatch(context) {
    const read = CODE.handleImportAfterStartMatch?.(context);
    const code = context.rootNode.getLastChild();
    if (code && /^\s/.test(context.startMatch[0])) $setState(code, isInListState, true);
    return read;
  },

  export(node, writeInline) {
    const written = CODE.export?.(node, writeInline) ?? null;
    if (!written || !$getState(node, isInListState)) return written;
    return written.replace(/^(?=.)/gm, LIST_CODE_INDENTATION);
  },
};
