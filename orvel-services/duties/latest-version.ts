/*
 * Answers callers with the app version named in the settings, and refuses the call while they name
 * none.
 */
import { LATEST_VERSION_CALL } from '../../sdk/services/calls';
import { Refusal } from '../../sdk/util/errors';
import type { Service } from '../service';

export function serveLatestVersion({ links, settings }: Service): void {
  links.answer(LATEST_VERSION_CALL, () => {
    if (!settings.latestAppVersion) throw new Refusal('This service announces no version');
    return { version: settings.latestAppVersion };
  });
}
