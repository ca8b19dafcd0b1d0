/*
 * Checks who has a say in a group, and which role each member ends up with, when Admins contradict
 * or remove one another. Short lines are turned into membership versions, sorted by decision and
 * grouped by member; `leadersOf` works out from all of them who may decide, and `validVersions`
 * then filters one member's versions by that result. The last version left is the role that
 * stands. The later tests feed in random feuds and very large groups, so that a slow or circular
 * evaluation shows up as well.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { scatteredRandom, seedsToRun } from '../../../test/support/seeded-random';
import { GroupMemberRole } from '../../system/levels';
import { groupBy } from '../../util/group-by';
import type { Decision } from '../groups/signed-membership';
import { compareDecisions } from '../groups/versions';
import { leadersOf } from './leaders';
import { type MembershipVersion, validVersions } from './valid-versions';

const { None, Reader, Writer, Admin, Owner } = GroupMemberRole;

/** A line reads: at this time, this person gave that member the role. The founder is "fay". */
type Line = [signedAt: number, signingKey: string, key: string, role: GroupMemberRole];

/**
 * The user id equals the key unless `more` overrides it, and the decision carries the signing date
 * with `change` 0 and no invite. `more` is spread last so that a test can replace any of these.
 */
function wordOf([at, signingKey, key, role]: Line, more: object = {}): MembershipVersion {
  return { userId: key, signedAt: at, signingKey, key, role, decision: { change: 0, at }, ...more };
}

function membershipsIn(lines: readonly Line[]): MembershipVersion[][] {
  // Sorting comes before grouping, so each member's versions are already in the order of their
  // decisions. The lines of a test can therefore be written in any order of time.
  const versions = lines.map((line) => wordOf(line)).sort(compareDecisions);
  return [...groupBy(versions, ({ key }) => key).values()];
}

/** The role in the version that stands, by member. */
function outcomeOf(...lines: Line[]): Record<string, GroupMemberRole> {
  const memberships = membershipsIn(lines);
  const leaders = leadersOf('fay', memberships);
  // A member without a single valid version yields an empty list and drops out of the result. A
  // missing name thus means that nothing about them counted, which is different from `None`, a
  // removal that stands.
  const standing = memberships.flatMap((all) => validVersions(all, leaders).at(-1) ?? []);
  return Object.fromEntries(standing.map(({ key, role }) => [key, role]));
}

/**
 * The dates set who has led longest: ann since 1, bob since 2, cat since 3. Many outcomes below
 * hang on that order, and a date such as 0.5 places somebody ahead of ann. Wim is a Writer, so he
 * is decided on but decides nothing.
 */
const ADMINS: Line[] = [
  [1, 'fay', 'ann', Admin],
  [2, 'fay', 'bob', Admin],
  [3, 'fay', 'cat', Admin],
  [4, 'fay', 'wim', Writer],
];

test('what an Owner has decided stands until somebody of that rank decides otherwise', () => {
  const owner: Line = [1, 'fay', 'olga', Owner];
  const raised: Line = [5, 'olga', 'wim', Owner];
  const byAdmin: Line = [7, 'ann', 'wim', Reader];
  // Ann's Reader at 7 is the later word, but an Admin does not override what the Owner olga gave
  // at 5. Once olga herself has lowered wim to Writer at 6, the same word from ann counts.
  assert.equal(outcomeOf(...ADMINS, owner, raised, byAdmin).wim, Owner);
  assert.equal(
    outcomeOf(...ADMINS, owner, raised, byAdmin, [6, 'olga', 'wim', Writer]).wim,
    Reader,
  );
});

test('nothing that a removed Admin signs counts, whatever its date', () => {
  const removal: Line = [5, 'fay', 'ann', None];
  // One date lies before the removal at 5, while ann was still an Admin, and one after it. Neither
  // helps her: bob stays, and eve is absent from the expected result because no version of hers is
  // valid.
  const words: Line[] = [2.5, 9].flatMap((time): Line[] => [
    [time, 'ann', 'ann', Admin],
    [time, 'ann', 'bob', None],
    [time, 'ann', 'eve', Admin],
  ]);
  assert.deepEqual(outcomeOf(...ADMINS, removal, ...words), {
    ...{ ann: None, bob: Admin, cat: Admin, wim: Writer },
  });
});

test('the last word stands, and an invite that has come to nothing takes nothing else along', () => {
  const leaders = leadersOf('fay', membershipsIn(ADMINS));
  // Every word is signed at 10, so only the `decision` tells the versions apart. The leaders come
  // from `ADMINS` alone, which keeps dan's own role from influencing who may speak.
  const word = (signingKey: string, role: GroupMemberRole, decision: Partial<Decision>) =>
    wordOf([10, signingKey, 'dan', role], { decision: { change: 0, at: 10, ...decision } });
  const [x, y, link] = [
    { inviteId: 'x', at: 10 },
    { inviteId: 'y', at: 20 },
    { inviteId: 'link', at: 0 },
  ];
  const byX = word('ann', Writer, x);
  const byLink = word('ann', Writer, link);
  const removal = word('bob', None, { at: 15 });
  const endOfX = word('ann', None, { ...x, at: 30 });
  // Each row holds a description, the expected role and the versions. With x at 10, the removal at
  // 15 and y at 20, the role by y beats the removal; but cat's change on x keeps the date 10, so
  // the removal beats it although its `change` is 1. Where x ends in `None`, bob's Admin on x
  // falls with it, while the link's Writer remains.
  for (const [what, expected, ...words] of [
    ['the later of two invites', Reader, byX, word('bob', Reader, y)],
    ['the first, once the later has come to nothing', Writer, byX, word('bob', None, y)],
    ['a removal', None, byX, removal],
    [
      'a removal over a role that was given unheard',
      None,
      byX,
      removal,
      word('cat', Admin, { ...x, change: 1 }),
    ],
    ['an invite after a removal', Reader, byX, removal, word('cat', Reader, y)],
    ['a removal, once that invite has come to nothing', None, byX, removal, word('cat', None, y)],
    [
      'the lower of two roles that were given apart',
      Reader,
      byX,
      word('bob', Reader, { ...x, change: 1 }),
      word('cat', Admin, { ...x, change: 1 }),
    ],
    [
      'the role that was changed last',
      Admin,
      byX,
      word('cat', Admin, { ...x, change: 2 }),
      word('bob', Reader, { ...x, change: 1 }),
    ],
    [
      'nothing that was said on an invite in vain',
      None,
      word('bob', Admin, { ...x, change: 1 }),
      endOfX,
    ],
    ['what an open link gives, where nobody has decided', Writer, byLink, endOfX],
    ['any removal, over an open link', None, byLink, word('bob', None, { at: 1 })],
    ['any role, over an open link', Reader, byLink, word('bob', Reader, { ...link, change: 1 })],
  ] as const) {
    const standing = validVersions([...words].sort(compareDecisions), leaders).at(-1);
    assert.equal(standing?.role, expected, what);
  }
});

test('an invite that has come to nothing ends no role that somebody else has given, who was let in anew since', () => {
  const byInvite = (at: number, role: GroupMemberRole) =>
    wordOf([at, 'fay', 'eve', role], { decision: { change: 0, at, inviteId: 'x' } });
  // Invite x gives Admin at 1 and comes to nothing at 4, but ann gave the same role at 2 without
  // an invite. Her own row says she was let in at 3, after that word, and it must count all the
  // same.
  const eve = [byInvite(1, Admin), wordOf([2, 'ann', 'eve', Admin]), byInvite(4, None)];
  const ann = [wordOf([3, 'fay', 'ann', Admin])];
  assert.equal(leadersOf('fay', [eve, ann]).get('eve'), Admin);
});

test('whoever is removed has no say, though the removal names a role', () => {
  const removal = wordOf([5, 'fay', 'eve', Admin], { deleted: true });
  assert.equal(leadersOf('fay', [[removal], ...membershipsIn(ADMINS)]).get('eve'), undefined);
});

test("nobody gives themselves a role, or passes a removal off as the member's own farewell", () => {
  const word = (signingKey: string, key: string, role: GroupMemberRole) =>
    wordOf([5, signingKey, key, role], { userId: 'bob' });
  const [ann = [], bob = []] = membershipsIn(ADMINS);
  // All four words are put into bob's row through `userId`. The last is signed by ann's key for
  // ann's key, the form in which a member leaves, so it could pass for bob's farewell if the key
  // were not checked against him.
  for (const vain of [
    word('bob', 'bob', Writer),
    word('bob', 'ann', Admin),
    word('ann', 'ann', Admin),
    word('ann', 'ann', None),
  ]) {
    const leaders = leadersOf('fay', [ann, [...bob, vain]]);
    assert.deepEqual(validVersions([...bob, vain], leaders), bob);
  }
});

test('of those who remove each other, the one longest in charge stays', () => {
  // Ann has led since 1 and bob since 2, so her removal of him holds and his of her does not. His
  // removal of wim at 7 falls with him, and wim remains a Writer.
  const feud: Line[] = [
    [5, 'bob', 'ann', None],
    [6, 'ann', 'bob', None],
    [7, 'bob', 'wim', None],
  ];
  assert.deepEqual(outcomeOf(...ADMINS, ...feud), {
    ann: Admin,
    bob: None,
    cat: Admin,
    wim: Writer,
  });
  const circle: Line[] = [
    [5, 'ann', 'bob', None],
    [5, 'bob', 'cat', None],
    [5, 'cat', 'ann', None],
  ];
  // With equal dates, ann's seniority decides again: she stays, her removal of bob counts, and
  // bob's removal of cat is void.
  const { ann, bob, cat } = outcomeOf(...ADMINS, ...circle);
  assert.deepEqual([ann, bob, cat], [Admin, None, Admin]);
});

test('a guest speaks for whoever had let them in, though somebody who came later has signed for them too', () => {
  const lines: Line[] = [
    [5, 'ann', 'eve', Admin],
    [6, 'bob', 'ann', Writer],
    [7, 'bob', 'eve', Admin],
    [8, 'eve', 'bob', None],
  ];
  // Eve was let in by ann at 5, before bob signed for her at 7, so her removal of bob weighs as
  // ann's would. Ann came before bob, and his lowering of her to Writer is lost.
  const { ann, bob, eve } = outcomeOf(...ADMINS, ...lines);
  assert.deepEqual([ann, bob, eve], [Admin, None, Admin]);
});

test('a removed Admin who came last is not back by what they answer, and brings back nobody', () => {
  // Cat answers by removing the one who had let in whoever has removed her.
  const byGuest: Line[] = [
    [5, 'bob', 'dan', Admin],
    [6, 'dan', 'cat', None],
    [7, 'cat', 'bob', None],
  ];
  // The second round adds cat's own Admin for dan, dated before bob's. Being dan's earliest
  // sponsor must not turn the dispute in cat's favour.
  for (const more of [[], [[4.5, 'cat', 'dan', Admin] as Line]]) {
    const { bob, cat, dan } = outcomeOf(...ADMINS, ...byGuest, ...more);
    assert.deepEqual([bob, cat, dan], [Admin, None, Admin]);
  }
  // Bob has removed ann, too, who had given him his role once more.
  const byRemover: Line[] = [
    [5, 'ann', 'bob', Admin],
    [6, 'bob', 'ann', None],
    [7, 'bob', 'cat', None],
    [4.9, 'cat', 'bob', Writer],
  ];
  // Ann never spoke against bob, so his removal of her stands. Cat's attempt to make him a Writer
  // at 4.9 fails, since he has led since 2 and she since 3.
  assert.deepEqual(outcomeOf(...ADMINS, ...byRemover), {
    ...{ ann: None, bob: Admin, cat: None, wim: Writer },
  });
});

test('nobody is out, and nobody decides on unseen, because what Admins have said of each other goes in a circle', () => {
  const eve: Line = [5, 'bob', 'eve', Admin];
  const circles: [what: string, lines: Line[], left: GroupMemberRole[]][] = [
    ['she removes the one who had let her in', [eve, [6, 'eve', 'bob', None]], [Admin, Admin]],
    ['she signs for his role as it is', [eve, [6, 'eve', 'bob', Admin]], [Admin, Admin]],
    [
      'each signs for the other once more',
      [
        [5, 'fay', 'eve', Admin],
        [6, 'eve', 'bob', Admin],
        [7, 'bob', 'eve', Admin],
      ],
      [Admin, Admin],
    ],
  ];
  for (const [what, lines, left] of circles) {
    const { bob, eve } = outcomeOf(...ADMINS, ...lines);
    assert.deepEqual([bob, eve], left, what);
    // Cat stands outside the circle, so her removal of bob must take effect in every case,
    // although she became an Admin after him.
    assert.equal(outcomeOf(...ADMINS, ...lines, [9, 'cat', 'bob', None]).bob, None, what);
  }
});

test('whoever came first can be removed by any other Admin, also once somebody had let them in again, or their own guest has removed them', () => {
  const mo: Line[] = [
    [0.5, 'fay', 'mo', Admin],
    [0.6, 'mo', 'eve', Admin],
  ];
  const histories: Line[][] = [
    [
      [5, 'ann', 'mo', None],
      [6, 'bob', 'mo', Admin],
    ],
    [
      [5, 'ann', 'mo', Writer],
      [6, 'bob', 'mo', Admin],
    ],
    [[5, 'eve', 'mo', None]],
  ];
  for (const history of histories) {
    // In each history mo is still in: bob has restored him, or the remover was eve, his own guest.
    // Cat's later removal must then work, even though mo, in since 0.5, came before her.
    assert.equal(outcomeOf(...ADMINS, ...mo, ...history).mo, Admin);
    assert.equal(outcomeOf(...ADMINS, ...mo, ...history, [7, 'cat', 'mo', None]).mo, None);
  }
});

test('whoever is out with the one who had let them in decides nothing, though their own guest had removed them before', () => {
  const lines: Line[] = [
    [0.5, 'fay', 'mo', Admin],
    [0.6, 'mo', 'zed', Admin],
    [0.7, 'zed', 'eve', Admin],
    [5, 'eve', 'zed', None],
    [6, 'cat', 'mo', None],
    [7, 'zed', 'wim', None],
  ];
  // Cat's removal of mo takes away the only grant zed had, so zed's removal of wim at 7 is void.
  // Eve's earlier removal of zed must not keep that from being noticed.
  assert.equal(outcomeOf(...ADMINS, ...lines).wim, Writer);
});

test('who is in because of one Admin is no matter for another dispute, in which that one has yet to prevail', () => {
  const lines: Line[] = [
    [4, 'cat', 'dan', Admin],
    [5, 'dan', 'bob', None],
    [6, 'mo', 'cat', None],
    [7, 'cat', 'mo', None],
    [3.5, 'fay', 'mo', Admin],
  ];
  // Cat (3) prevails over mo (3.5), so dan keeps the role she gave him and his removal of bob
  // stands.
  const { bob, cat, dan, mo } = outcomeOf(...ADMINS, ...lines);
  assert.deepEqual([bob, cat, dan, mo], [None, Admin, Admin, None]);
});

test('what counts for nothing takes along no other word of its signer, though the two have one date and one key', () => {
  const [ann = [], eve = [], dan = [], mo = []] = membershipsIn([
    [1, 'fay', 'ann', Admin],
    [2, 'ann', 'eve', Admin],
    [3, 'ann', 'dan', Admin],
    [4, 'dan', 'mo', Admin],
    [5, 'eve', 'mo', None],
  ]);
  // Mo's removal of the key eve is added to both rows with the same date and signer. In dan's row
  // it names a key that is not his, and rejecting it there must not affect dan or the other copy.
  const answered = [eve, dan].map((said) => [
    ...said,
    wordOf([6, 'mo', 'eve', None], { userId: said[0]!.userId }),
  ]);
  const leaders = leadersOf('fay', [ann, ...answered, mo]);
  assert.deepEqual([...leaders.keys()].sort(), ['ann', 'dan', 'eve', 'fay']);
});

test('nobody has led for longer than whoever made them an Admin, whatever the date of that', () => {
  const lines: Line[] = [
    [0.5, 'cat', 'mo', Admin],
    [0.6, 'mo', 'eve', Admin],
    [5, 'eve', 'ann', None],
    [6, 'ann', 'eve', None],
  ];
  // Mo's grant is dated 0.5, but it comes from cat, who leads only since 3. Eve, let in by mo,
  // therefore ranks behind ann, and ann's removal of her wins.
  assert.deepEqual(outcomeOf(...ADMINS, ...lines), {
    ...{ ann: Admin, bob: Admin, cat: Admin, wim: Writer, mo: Admin, eve: None },
  });
});

test('people whom a removed Admin has made up keep nobody in dispute, though they go on letting each other in', () => {
  const lines: Line[] = [
    [4, 'cat', 'mo', Admin],
    [5, 'mo', 'eve', Admin],
    [6, 'eve', 'zed', Admin],
    [7, 'zed', 'eve', Admin],
    [8, 'ann', 'mo', None],
    [9, 'zed', 'cat', None],
    [10, 'cat', 'bob', None],
  ];
  // Once mo is out, eve and zed vouch only for each other and no grant leads back to fay. Both are
  // absent here, zed's removal of cat is void, and cat's removal of bob counts.
  assert.deepEqual(outcomeOf(...ADMINS, ...lines), {
    ...{ ann: Admin, bob: None, cat: Admin, wim: Writer, mo: None },
  });
});

test('after any feud, whoever has a say is seen to have it, and a removed Admin has none', () => {
  const friends = ['ann', 'bob', 'cat'];
  const madeUp = ['mo', 'eve', 'zed'];
  // Mo was an Owner once, and eve an Admin before all others; who removed mo was let in by an Admin.
  const past: Line[] = [
    [0.5, 'fay', 'eve', Admin],
    [2.5, 'ann', 'pam', Admin],
    [4, 'fay', 'mo', Owner],
    [5, 'fay', 'mo', Admin],
    [5, 'fay', 'eve', None],
    [50, 'pam', 'mo', None],
  ];
  for (const seed of seedsToRun(500)) {
    const { below, pick } = scatteredRandom(seed);
    const feudOf = (signers: readonly string[], others: readonly string[]) =>
      Array.from({ length: 12 }, (_, at): Line => {
        const signer = pick(signers);
        const key = pick(others.filter((other) => other !== signer));
        // The index as hundredths keeps two lines with the same draw from sharing a date.
        return [below(100) + at / 100, signer, key, pick([None, Writer, Admin, Admin])];
      });
    const all = [...friends, ...madeUp];
    const lines: Line[] = [...ADMINS, [4, 'fay', 'mo', Admin], ...feudOf(all, all)];
    const seen = outcomeOf(...lines);
    for (const [key, role] of leadersOf('fay', membershipsIn(lines))) {
      // Fay is among the leaders but has no membership row, so `outcomeOf` cannot report her. For
      // everybody else the role they lead with must be the role that is seen.
      if (key !== 'fay') assert.equal(seen[key], role, `SEED=${seed}`);
    }
    const attack = feudOf(madeUp, [...madeUp, ...friends, 'pam']);
    const { ann, bob, cat, pam, mo } = outcomeOf(...ADMINS, ...past, ...attack);
    // Only mo, eve and zed sign the attack. None of them has a role that holds, so whatever they
    // say and whenever they date it, the friends and pam remain.
    assert.deepEqual([ann, bob, cat, pam, mo], [Admin, Admin, Admin, Admin, None], `SEED=${seed}`);
  }
});

test('an Admin who makes up thousands of others, each of whom decides on her and on somebody else, is in as before', () => {
  const count = 20_000; // to read one membership anew for each would take longer than any test may
  const guests = Array.from({ length: count }, (_, index) => `${index}`);
  // Every guest removes ann, who let them in, and none of that may count. On bob they alternate;
  // the last word, by guest 19999 at 40004, gives Admin.
  const lines = guests.flatMap((guest, index): Line[] => [
    [5 + index, 'ann', guest, Admin],
    [5 + count + index, guest, 'ann', None],
    [5 + count + index, guest, 'bob', index % 2 ? Admin : None],
  ]);
  const { ann, bob } = outcomeOf(...ADMINS, ...lines);
  assert.deepEqual([ann, bob], [Admin, Admin]);
});

test('whoever leaves is gone, and those whom they had removed stay out', () => {
  const lines: Line[] = [
    [5, 'ann', 'wim', None],
    [6, 'ann', 'ann', None],
  ];
  // Unlike an Admin whom somebody else removes, ann leaves by her own signature, so her removal of
  // wim at 5 keeps its force.
  assert.deepEqual(outcomeOf(...ADMINS, ...lines), {
    ann: None,
    bob: Admin,
    cat: Admin,
    wim: None,
  });
  assert.equal(outcomeOf(...ADMINS, ...lines, [7, 'fay', 'ann', Writer]).ann, Writer);
});

test('an Owner who has left has the role that an Admin gives them then', () => {
  const lines: Line[] = [
    [5, 'fay', 'olga', Owner],
    [6, 'olga', 'olga', None],
  ];
  // While olga is an Owner, an Admin cannot change her role. Her own departure at 6 lifts that,
  // and cat's word at 7 decides.
  assert.equal(outcomeOf(...ADMINS, ...lines, [7, 'cat', 'olga', Writer]).olga, Writer);
  assert.equal(outcomeOf(...ADMINS, ...lines, [7, 'cat', 'olga', Admin]).olga, Admin);
});

test('who leads is the same whether or not an ordinary member is looked at, too', () => {
  const lines: Line[] = [
    [4, 'fay', 'ann', Owner],
    [6, 'fay', 'bob', Owner],
    [6, 'bob', 'cat', Owner],
    [7, 'cat', 'bob', None],
    [9, 'cat', 'ann', Admin],
  ];
  const withMember: Line[] = [...lines, [5, 'ann', 'wim', Reader]];
  // Strict equality of maps ignores the order of entries, so this compares who leads and with
  // which role, not their sequence.
  assert.deepEqual(
    leadersOf('fay', membershipsIn(withMember)),
    leadersOf('fay', membershipsIn(lines)),
  );
});

test('an Admin who makes up thousands of others, who remove each other, holds nobody up', () => {
  const count = 50_000; // to go through all of them for each would take longer than any test may
  const ann = wordOf([1, 'fay', 'ann', Admin]);
  const madeUp = Array.from({ length: count }, (_, index) => [
    wordOf([2 + index, 'ann', `${index}`, Admin]),
    wordOf([2 + count, `${index + 1}`, `${index}`, None]),
  ]);
  const leaders = leadersOf('fay', [[ann], ...madeUp]);
  // Person 49999 is removed by 50000, who does not exist, and so stays. Hence 49998 is out, and
  // 49997 is in again. The answer for each depends on the next, all the way along the chain.
  const rolesOfLast = [3, 2, 1].map((place) => leaders.get(`${count - place}`) ?? None);
  assert.deepEqual(rolesOfLast, [Admin, None, Admin]);
});

test('nor does one who has hundreds of them, at odds with each other, let in or remove somebody, each under another key', () => {
  const ann = wordOf([1, 'fay', 'ann', Admin]);
  const keys = Array.from({ length: 1497 }, (_, index) => `${index}`);
  // `index ^ 1` pairs neighbours, 0 with 1 and 2 with 3, who remove each other. The last, 1496, is
  // paired with 1497, who is not there, so nobody removes it.
  const madeUp = keys.map((key, index) => [
    wordOf([2 + index, 'ann', key, Admin]),
    wordOf([5000, `${index ^ 1}`, key, None]),
  ]);
  const eve = keys.map((signingKey, index) => {
    const role = index % 4 === 0 ? Admin : None;
    return wordOf([3 + index, signingKey, `eve${index}`, role], { userId: 'eve' });
  });
  const leaders = leadersOf('fay', [[ann], ...madeUp, eve]);
  // Leaders are looked up by key, not user id, and each word on eve names another key. The last
  // one, signed by 1496, gives Admin because 1496 is divisible by 4.
  assert.equal(leaders.get('eve1496'), Admin);
});
