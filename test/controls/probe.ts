import { observable } from '../../sdk/events/observable';
import { doSet } from '../../ui/base/bridge/actions';
import { openLink } from '../../ui/clients/host-shell';
import type { MarkdownEditorEffects } from '../../ui/editor/editor-effects';
import { mentionConfigs } from '../../ui/mentions/mention-configs';

/** What a scene and the test that drives it share, as `window.probe`. */
export const probe = {
  /** What the scene's callbacks were given, in order. */
  told: [] as unknown[],
  markdown: observable(''),
  effects: {} as MarkdownEditorEffects,
  openLink,
  doSet,
  mentionConfigs,
  /** Something that only the scene on show can do. */
  act: (_argument?: unknown): unknown => undefined,
};

export function tell(what: unknown): void {
  probe.told.push(what);
}
