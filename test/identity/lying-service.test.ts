/*
 * Checks that publishing new anchors is confirmed by reading them back: a service that merely
 * answers with success leaves the saved profile as it was.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PUBLISH_ANCHORS_CALL } from '../../sdk/services/registry';
import { newUser } from '../support/peers';
import { Host, startWorld } from './world';

test('new anchors are not saved while the service says that it took them, and does not show them', async (t) => {
  const world = await startWorld(t);
  const { service, site } = world;
  const ada = newUser();
  const owner = await Host.start(t, world.env, ada);
  await world.bindEmail(owner.identity, ada.userId);
  const anchorsBefore = (await owner.call('profile', ada.userId))?.anchors;
  assert.equal(anchorsBefore?.length, 1);

  await world.openSession(owner.identity, ada.userId);
  // Only the publishing call gets a canned reply, so the later look at the registry still tells
  // the truth and exposes the gap.
  service.links.answer(PUBLISH_ANCHORS_CALL, () => ({}));
  const anchors = [...anchorsBefore, site.anchor];
  await assert.rejects(world.setAnchors(owner.identity, anchors), /does not show the new anchors/);
  assert.deepEqual((await owner.call('profile', ada.userId))?.anchors, anchorsBefore);
});
