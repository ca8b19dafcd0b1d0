import { $isCodeNode } from '@lexical/code';
import { $isLinkNode } from '@lexical/link';
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import {
  LexicalTypeaheadMenuPlugin,
  type MenuRenderFn,
  type MenuTextMatch,
  type TriggerFn,
} from '@lexical/react/LexicalTypeaheadMenuPlugin';
import {
  $findMatchingParent,
  $getSelection,
  $isRangeSelection,
  $isTextNode,
  COMMAND_PRIORITY_LOW,
  FOCUS_COMMAND,
  type TextNode,
} from 'lexical';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { flushSync } from 'react-dom';
import type { Observable } from '../../../sdk/events/observable';
import { useLatest } from '../../base/hooks/use-latest';
import { activeGroupId, searchMentions } from '../../clients/mentions';
import { followMentionTriggers, mentionTriggers } from '../../mentions/mention-places';
import { titleOf } from '../../mentions/place-parts';
import { MentionMenu, MentionOption } from './mention-menu';
import { $createMentionNode } from './mention-node';
import {
  findMentionQuery,
  type MentionSearch,
  parseQuery,
  pickerOptions,
  sharedKinds,
} from './mention-query';

export interface MentionsPluginProps {
  /** Kept true while the menu shows results, so that other plugins leave it the keys. */
  mentionsOpen?: Observable<boolean>;
  /** The group whose records come first. When absent, the one that is active at the time of each search. */
  groupId?: string;
}

const RESULTS_MAX = 10;
const TYPING_PAUSE_MS = 120;
const NO_SEARCH: MentionSearch = { query: null, results: [] };

/** The mention picker: it searches for what is typed after a trigger, and inserts the chosen record. */
export function MentionsPlugin({ mentionsOpen, groupId }: MentionsPluginProps) {
  const [query, setQuery] = useState<string | null>(null);
  const [lastAutoPicked, setLastAutoPicked] = useState<string | null>(null);
  const [isMenuOpen, setIsMenuOpen] = useState(false);
  const search = useSearch(query, groupId);
  const $findQuery = useQueryAtCaret();
  useTriggersOnFocus();

  const { options, isAutoPick } = useMemo(() => {
    const { results, autoPick } = pickerOptions(query, search, lastAutoPicked);
    const shown = results.slice(0, RESULTS_MAX);
    const shared = sharedKinds(shown);
    return {
      options: shown.map((result) => new MentionOption(result, shared.has(result.kind))),
      isAutoPick: Boolean(autoPick),
    };
  }, [query, search, lastAutoPicked]);

  const isShowing = isMenuOpen && options.length > 0;
  useEffect(() => {
    mentionsOpen?.(isShowing);
    return () => void mentionsOpen?.(false);
  }, [mentionsOpen, isShowing]);

  const changeQuery = useCallback((typed: string | null) => {
    if (typed !== null) setLastAutoPicked((last) => (last === typed ? last : null));
    setQuery(typed);
  }, []);

  const renderMenu: MenuRenderFn<MentionOption> = ({ current: anchor }, menu) => {
    if (!isAutoPick)
      return anchor && <MentionMenu {...menu} anchor={anchor} groupId={search.groupId} />;
    const pick = () => {
      setLastAutoPicked(query);
      menu.selectOptionAndCleanUp(options[0]!);
    };
    return <OnMount key={`${query} ${options[0]?.key}`} run={pick} />;
  };

  return (
    <LexicalTypeaheadMenuPlugin
      options={options}
      triggerFn={$findQuery}
      onQueryChange={changeQuery}
      onSelectOption={$insertMention}
      onOpen={() => setIsMenuOpen(true)}
      onClose={() => setIsMenuOpen(false)}
      // Absent while there is nothing to show: with a renderer, the menu takes the arrow keys and Escape.
      menuRenderFn={options.length > 0 ? renderMenu : undefined}
    />
  );
}

function useSearch(query: string | null, groupId: string | undefined): MentionSearch {
  const [search, setSearch] = useState(NO_SEARCH);

  useEffect(() => {
    if (query === null) return setSearch(NO_SEARCH);
    let isOutdated = false;
    const timer = setTimeout(() => {
      void runSearch(query, groupId).then((answer) => {
        // Drawn at once: an arrow key that came before would be meant for the old list, and be lost.
        if (!isOutdated) flushSync(() => setSearch(answer));
      });
    }, TYPING_PAUSE_MS);
    return () => {
      isOutdated = true;
      clearTimeout(timer);
    };
  }, [query, groupId]);

  return search;
}

async function runSearch(query: string, documentGroupId?: string): Promise<MentionSearch> {
  try {
    const groupId = documentGroupId || (await activeGroupId());
    const results = await searchMentions({ ...parseQuery(query), groupId, limit: RESULTS_MAX });
    return { query, results, groupId };
  } catch (error) {
    console.warn('[mentions] search failed', error);
    return NO_SEARCH;
  }
}

function useTriggersOnFocus(): void {
  const [editor] = useLexicalComposerContext();
  useEffect(() => {
    if (editor.getRootElement()?.contains(document.activeElement)) followMentionTriggers();
    const follow = () => {
      followMentionTriggers();
      return false;
    };
    return editor.registerCommand(FOCUS_COMMAND, follow, COMMAND_PRIORITY_LOW);
  }, [editor]);
}

/**
 * Finds the mention that is being typed. The menu takes up a new match late, so it always gets the same object: by an
 * outdated one, Enter would replace only a part of what has been typed since.
 */
function useQueryAtCaret(): TriggerFn {
  const [match] = useState({} as MenuTextMatch);
  return useCallback(
    (textBeforeCaret) => {
      const found = $findQueryAtCaret(textBeforeCaret);
      return found && Object.assign(match, found);
    },
    [match],
  );
}

function $findQueryAtCaret(textBeforeCaret: string): MenuTextMatch | null {
  return $isInCodeOrLink() ? null : findMentionQuery(textBeforeCaret, mentionTriggers());
}

function $isInCodeOrLink(): boolean {
  const selection = $getSelection();
  if (!$isRangeSelection(selection)) return false;
  const node = selection.anchor.getNode();
  if ($isTextNode(node) && node.hasFormat('code')) return true;
  return $findMatchingParent(node, (parent) => $isCodeNode(parent) || $isLinkNode(parent)) !== null;
}

function $insertMention(
  { result }: MentionOption,
  queryText: TextNode | null,
  closeMenu: () => void,
): void {
  if (queryText) {
    const mention = $createMentionNode({
      kind: result.kind,
      id: result.id,
      label: titleOf(result),
    });
    queryText.replace(mention).selectNext(0, 0).insertText(' ');
  }
  closeMenu();
}

function OnMount({ run }: { run(): void }) {
  const latestRun = useLatest(run);
  useEffect(() => latestRun.current(), [latestRun]);
  return null;
}
