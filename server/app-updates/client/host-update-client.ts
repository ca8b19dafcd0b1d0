/*
 * Builds the update client from the application's paths, version and platform, and tells the
 * caller whether this installation has a feed to ask. The feed comes from two environment
 * settings, or from a JSON file in the user data folder when a variable forces that.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { environmentSetting } from '../../../sdk/util/environment';
import { ownCommand } from '../../desktop/system/installation';
import type { DesktopApp } from '../../desktop/types';
import { FeedUpdateClient, type UpdateFeed } from './feed-update-client';

const feedSchema = z.object({ url: z.string(), publicKey: z.string() });

/** The client for this installation, and whether it has a feed to ask. */
export function createHostUpdateClient(app: DesktopApp, appImagePath: string | undefined) {
  const { userData } = app.paths;
  const usesDevConfig = process.env.ORVEL_FORCE_DEV_UPDATE_CONFIG === '1';
  const releaseFeed = {
    url: environmentSetting('ORVEL_UPDATE_FEED_URL'),
    publicKey: environmentSetting('ORVEL_UPDATE_PUBLIC_KEY'),
  };
  const devFeed = () => JSON.parse(readFileSync(join(userData, 'dev-update-config.json'), 'utf8'));
  const updater = new FeedUpdateClient({
    // Parsing happens inside the callback, so an edited development file counts from the next call
    // on, and an unset variable fails that call with a schema error.
    getFeed: (): UpdateFeed => feedSchema.parse(usesDevConfig ? devFeed() : releaseFeed),
    platform: app.platform,
    arch: process.arch,
    currentVersion: app.version,
    folder: join(userData, 'updates'),
    appImagePath,
    command: ownCommand(),
    quit: () => app.quit(),
  });
  // The development file counts as a feed even in an unpackaged run.
  return { updater, supported: usesDevConfig || (app.isPackaged && releaseFeed.url !== undefined) };
}
