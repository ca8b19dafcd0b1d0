// What people do with their account writes to the keychain, the stores, the cloud service and their own site, so it
// takes whole hosts. To save time, one person does it all, and each of it is cut short.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hydrateKeys } from '../../../sdk/crypto/keys';
import { documentIn, Host, startWorld, type World } from '../../identity/world';
import type { Accident } from '../../support/accidents';
import { eventually } from '../../support/eventually';
import { newUser } from '../../support/peers';
import { scatteredRandom, seedsToRun } from '../../support/seeded-random';

/**
 * The run replaces some of these as it goes: keys after the rotation, email once the first is
 * removed, and host when the device is lost.
 */
interface Owner extends ReturnType<typeof newUser> {
  readonly world: World;
  host: Host;
  email: string;
}

/**
 * A deed and the question whether the host shows it. After a cut, act may run a second time, so it
 * has to cope with finding some of its steps done.
 */
interface Deed {
  readonly act: (owner: Owner) => Promise<unknown>;
  readonly isDone: (owner: Owner) => Promise<boolean>;
  /** The host restarts by itself once it is done. */
  readonly endsRun?: boolean;
}

/** As the window makes one, which looks first whether somebody is signed in. */
const signingIn: Deed = {
  async act({ host: { identity }, userId, keys: { secretKey } }) {
    if (!(await identity.getSession()).userId) await identity.signIn({ userId, secretKey });
  },
  isDone: async ({ host, userId }) => (await host.identity.getSession()).userId === userId,
};

const signingOut: Deed = {
  act: ({ host }) => host.identity.signOut(),
  isDone: async ({ host }) => !(await host.identity.getSession()).userId,
  endsRun: true,
};

const bindingAnEmail: Deed = {
  async act({ host: { identity }, world, email }) {
    await identity.bindEmailStart({ email });
    // The code is in the mail that the step before has sent, so the order is fixed.
    const code = world.mail.codeFor(email);
    // A refusal that names a document is answered by putting it on the site, and getKeyInfo does
    // the rest. Any other refusal is thrown again and fails the act.
    await identity.bindEmailVerify({ email, code }).catch((error) => placeDocument(world, error));
    await identity.getKeyInfo(); // takes the service in, once the site names it
  },
  isDone: async ({ host, email }) => (await host.identity.getRecoveryEmail()).email === email,
};

const removingTheEmail: Deed = {
  act: ({ host }) => host.identity.unbindEmail(),
  isDone: async ({ host }) => !(await host.identity.getRecoveryEmail()).email,
};

const addingASite: Deed = {
  act: (owner) => changeAnchors(owner, (anchors) => [...anchors, owner.world.site.anchor]),
  // A count is enough in the order that the test keeps: the bound email has put one anchor on
  // record, the site makes two, and removing it leaves one.
  isDone: async ({ host }) => (await anchorsOn(host)).length === 2,
};

const removingASite: Deed = {
  act: (owner) => changeAnchors(owner, (anchors) => anchors.filter(({ type }) => type !== 'https')),
  isDone: async ({ host }) => (await anchorsOn(host)).length === 1,
};

const rotating: Deed = {
  async act(owner) {
    const { identity } = owner.host;
    await openSession(owner);
    // The first call yields the document that the site has to show, so it is placed before the
    // second call confirms.
    owner.world.site.place((await identity.rotateKey()).manualDocument);
    await identity.rotateKey({ confirm: true });
  },
  // The owner's keys are still the first pair at this point, so a different public key on the host
  // means that the rotation took effect.
  isDone: async ({ host, keys }) => (await host.identity.getKeyInfo()).publicKey !== keys.publicKey,
  endsRun: true,
};

const recovering: Deed = {
  async act(owner) {
    // Recovery ends in a session, so an owner who has one already needs no further code.
    if (await signingIn.isDone(owner)) return;
    await openSession(owner);
    await owner.host.identity.recoverKey({ userId: owner.userId });
  },
  isDone: signingIn.isDone,
};

for (const seed of seedsToRun(1)) {
  test(`an account lasts, whatever is cut short (seed ${seed})`, async (t) => {
    // The seed settles the accident and the number of steps for each deed, so the command in the
    // error message makes the same choices again.
    const { below, pick } = scatteredRandom(seed);
    const world = await startWorld(t);
    const host = await Host.start(t, world.env);
    const owner: Owner = { ...newUser(), world, host, email: 'ada@mail.example' };
    // The last argument limits how many steps may pass before the accident. Without answers the
    // limit is 5, whatever the deed.
    async function cutShort(name: string, deed: Deed, most: number): Promise<void> {
      const accident = pick(['killed', 'on a full disk', 'without answers'] as const);
      const steps = below(accident === 'without answers' ? 5 : most);
      const story = `${name}, ${accident} after ${steps} steps`;
      await doInSpiteOf(accident, steps, deed, owner).catch((cause) => {
        const again = `SEED=${seed} npm test -- cut-short/accounts`;
        throw new Error(`${story}: ${cause.message}\nAgain: ${again}`, { cause });
      });
    }

    await cutShort('making an account', signingIn, 40);
    // A name and a secret that are looked for after signing in again, so they have to outlast the
    // rotation and the signing out.
    await owner.host.call('introduce', 'Ada');
    await owner.host.call('saveSecret', 'personal', 'user');
    await cutShort('binding an email', bindingAnEmail, 8);
    await cutShort('adding a site', addingASite, 8);
    await cutShort('rotating the key', rotating, 24);
    await cutShort('removing the site', removingASite, 8);
    await cutShort('removing the email', removingTheEmail, 2);
    // Both bindingAnEmail and openSession take the address from the owner, so from here on codes
    // are looked for in the new mailbox.
    owner.email = 'ada@new.example';
    await cutShort('binding another', bindingAnEmail, 8);
    // Read before signing out, because signing in again needs the secret key that the rotation
    // made.
    const { secretKey } = (await owner.host.call('record'))!;
    owner.keys = hydrateKeys(secretKey); // which its owner has copied
    await cutShort('signing out', signingOut, 4);
    await cutShort('signing in again', signingIn, 40);
    assert.equal((await owner.host.call('profile', owner.userId))?.name, 'Ada');
    assert.equal(await owner.host.call('readSecret', 'personal'), 'personal');
    await eventually(async () => {
      const { notifications } = await owner.host.notifications.listNotifications({
        activeOnly: true,
      });
      assert.deepEqual(notifications, []); // what was unfinished is over
    });

    await owner.host.program.stop('SIGKILL'); // the only device is lost
    // Another host in the same world. It signs in with a code mailed to the new address, not with
    // the old host's key.
    owner.host = await Host.start(t, world.env);
    await cutShort('recovering the key', recovering, 40);
    // A restart before the last look shows that the recovered key was kept, not just held in
    // memory.
    await owner.host.restart();
    const { publicKey, registry, anchors } = await owner.host.identity.getKeyInfo();
    assert.equal(registry?.keys?.at(-1)?.publicKey, publicKey);
    // The email's anchor alone, as the site's was removed before.
    assert.equal(anchors?.onRecord.length, 1);
  });
}

/** What was acknowledged is there. Whatever is not can be done again. */
async function doInSpiteOf(
  accident: Accident,
  steps: number,
  { act, isDone, endsRun }: Deed,
  owner: Owner,
): Promise<void> {
  // Set before the act, so that it strikes within it. If the act takes fewer steps than that, it
  // simply completes.
  await owner.host.call('meetAccident', accident, steps);
  // A failure is expected here and becomes false. It says that success was not reported, not that
  // nothing was done.
  const isAcknowledged = await act(owner).then(
    () => true,
    () => false,
  );
  // Without this wait, the next call could still reach a host that is about to exit, and take it
  // for running.
  if (endsRun && isAcknowledged) await owner.host.program.exited;
  // Names no accident this time. If even this call fails, the host is gone and has to be
  // restarted.
  const hasEnded = await owner.host.call('meetAccident').then(
    () => false,
    () => true,
  );
  if (hasEnded) await owner.host.restart();

  const isThere = await isDone(owner);
  // Done without an acknowledgement is fine, as when just the answer was lost, and then nothing is
  // repeated.
  assert.ok(isThere || !isAcknowledged, 'it was acknowledged, and is gone');
  if (isThere) return;
  // Not caught this time, so a second failure fails the test.
  await act(owner);
  if (endsRun) {
    await owner.host.program.exited;
    await owner.host.restart();
  }
  assert.ok(await isDone(owner), 'it was done again, and is not there');
}

/**
 * Needs a bound email, since the code is read from the mail sent to that address.
 */
async function openSession({ host: { identity }, world, userId, email }: Owner): Promise<void> {
  await identity.startAnchorSession({ userId });
  await identity.confirmAnchorSession({ userId, code: world.mail.codeFor(email) });
}

/**
 * Without a record this is an empty list, so callers can add to it or filter it.
 */
async function anchorsOn({ identity }: Host) {
  return (await identity.getKeyInfo()).anchors?.onRecord ?? [];
}

type Anchors = Awaited<ReturnType<typeof anchorsOn>>;

/**
 * Works out the list once, so both tries send the same anchors. The second try comes after the
 * site shows the document that the first refusal asked for, and its own refusal goes to the
 * caller.
 */
async function changeAnchors(owner: Owner, change: (anchors: Anchors) => Anchors): Promise<void> {
  await openSession(owner);
  const anchors = change(await anchorsOn(owner.host));
  const set = () => owner.host.identity.setAnchors({ anchors });
  await set().catch((error) => {
    placeDocument(owner.world, error);
    return set();
  });
}

/** For a refusal that tells which document the site has to show first. */
function placeDocument({ site }: World, refusal: Error): void {
  if (!refusal.message.includes('Place this document')) throw refusal;
  site.place(documentIn(refusal));
}
