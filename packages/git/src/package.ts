/*
 * Stores Git pushes in tables and offers two tools, one to read a repository and one to record a
 * push. Both begin with `load`, which reads the ref row and the push rows and has `tipsByName`
 * work out the current tips from them. A push then goes through `updatesOf`, which refuses it or
 * lists what it replaces, and is written as a pack, a bundle row and the ref row. Pushes share one
 * promise queue, because each decides from what it has just read.
 */
import {
  AccessLevel,
  defineContract,
  definePackage,
  defineTable,
  defineTool,
  type GuestContext,
  newid,
  z,
  zodFileId,
  zodPeerId,
} from '@orvel-app/orvel-sdk/define';
import { orvel, version } from '../package.json';
import { gitContractId } from './protocol';
import {
  commitSchema,
  type RefUpdate,
  refNameSchema,
  refUpdateSchema,
  type Tip,
  tipsByName,
} from './refs';

/**
 * Any key with a string value passes: neither names nor commits are matched against the Git
 * patterns here.
 */
const refsSchema = z.object({}).catchall(z.string());

const Repositories = defineTable({
  name: 'Repositories',
  description: 'The refs of each repository.',
  primaryKeyName: 'repositoryId',
  schema: z.object({ repositoryId: zodPeerId, refs: refsSchema }),
});

const Packs = defineTable({
  name: 'Packs',
  description: 'The new objects of each push that is not large: a Git pack in base64.',
  primaryKeyName: 'bundleId',
  schema: z.object({ bundleId: zodPeerId, objects: z.string() }),
});

/**
 * Shapes the table's rows, the read tool's output and part of the push tool's input, and is the
 * filter in `load`: a row that no longer fits it drops out of the history.
 */
const bundleSchema = z.object({
  bundleId: zodPeerId,
  repositoryId: zodPeerId,
  fileId: zodFileId.optional().describe('The pack of a large push.'),
  updates: refUpdateSchema.array(),
});

const Bundles = defineTable({
  name: 'Bundles',
  description: 'One row for each push: its large file, if any, and the refs that it moved.',
  primaryKeyName: 'bundleId',
  versionNumber: 2,
  schema: bundleSchema,
  indexes: [{ fields: ['repositoryId'] }],
});

const readRepository = defineTool({
  name: 'git-read-repository',
  usageDescription: "A Git repository's refs, and its bundles from the oldest on.",
  accessLevel: AccessLevel.Reader,
  inputSchema: z.object({ repositoryId: zodPeerId }),
  outputSchema: z.object({ refs: refsSchema, bundles: bundleSchema.array() }),
  // The refs come from the tips, not from the stored row, so a diverged commit is listed too,
  // under a name such as `refs/heads/main-diverged-1a2b3c4`.
  async handler({ repositoryId }, ctx) {
    const { tips, bundles } = await load(repositoryId, ctx);
    return {
      refs: Object.fromEntries([...tips].map(([name, { commit }]) => [name, commit])),
      bundles,
    };
  },
});

const pushedRefSchema = z.object({
  name: refNameSchema,
  commit: commitSchema.optional().describe('Absent to delete the ref.'),
  supersedes: commitSchema
    .array()
    .describe('The tips that the commit contains, or is forced over.'),
});

/** A push reads the refs and then writes them, so pushes take turns. */
let lastPush: Promise<unknown> = Promise.resolve();

const recordPush = defineTool({
  name: 'git-record-push',
  usageDescription:
    'Moves refs of a Git repository, unless one has moved since the pusher read it.',
  accessLevel: AccessLevel.Writer,
  inputSchema: bundleSchema
    .pick({ repositoryId: true, fileId: true })
    .extend({ objects: z.string().optional(), refs: pushedRefSchema.array() }),
  outputSchema: z.object({}),
  handler({ repositoryId, fileId, objects, refs: pushed }, ctx) {
    async function record() {
      const { refs, tips } = await load(repositoryId, ctx);
      // Worked out for all refs before the first write, so one refused ref refuses the whole push
      // and leaves no row behind.
      const updates = pushed.flatMap((ref) => updatesOf(ref, tips));
      const bundleId = newid();
      // The pack goes in before the bundle row with the same id, so whoever finds the row can
      // already find its objects. A push without objects, such as a mere deletion, gets no pack.
      if (objects) await Packs(ctx).save({ bundleId, objects });
      await Bundles(ctx).save({ bundleId, repositoryId, fileId, updates });
      for (const { name, commit } of pushed) {
        if (commit) refs[name] = commit;
        else delete refs[name];
      }
      // Written last: if this fails, the bundle row still carries the new tip, as the stored refs
      // only settle which of several tips keeps the plain name.
      await Repositories(ctx).save({ repositoryId, refs });
      return {};
    }
    // Passing `record` twice starts it whether the push before succeeded or failed, so a refused
    // push does not block the queue. No `await` may come between reading and setting `lastPush`,
    // or two pushes could follow the same one.
    const turn = lastPush.then(record, record);
    lastPush = turn;
    return turn;
  },
});

export const gitContract = defineContract({
  contractId: gitContractId,
  version: 1,
  name: 'Git',
  tables: [Packs],
  tools: [readRepository, recordPush],
});

export default definePackage({ packageId: orvel.packageId, version }, (pkg) => {
  pkg.tables(Repositories, Bundles);
  pkg.provides(gitContract);
});

/** Any Writer can store any row, and a bad one must not stop the repository. */
async function load(repositoryId: string, ctx: GuestContext) {
  const repository = await Repositories(ctx).get(repositoryId);
  const rows = await Bundles(ctx).list({ repositoryId }, { sortBy: ['bundleId'] });
  // A missing or malformed row counts as no refs at all.
  const refs: Record<string, string> = refsSchema.safeParse(repository?.refs).data ?? {};
  const bundles = rows.filter((row) => bundleSchema.safeParse(row).success);
  return { refs, bundles, tips: tipsByName(refs, bundles) };
}

function updatesOf(
  { name, commit, supersedes }: z.infer<typeof pushedRefSchema>,
  tips: ReadonlyMap<string, Tip>,
): RefUpdate[] {
  const current = tips.get(name);
  // A ref without a tip is new and passes. Otherwise the pusher must name the current commit: if
  // main is at B and `supersedes` holds only A, the push is refused.
  if (current && !supersedes.includes(current.commit)) throw new Error('fetch first');
  // A diverged tip that is pushed to or deleted leaves the ref beside which it stood.
  const leaving =
    current && current.ref !== name
      ? [{ ref: current.ref, replacedBundleIds: current.bundleIds }]
      : [];
  // Matches the ref, not the shown name, so a push to main that supersedes both its tip and a
  // diverged one retires the bundles of both, which ends the divergence.
  const replaced = [...tips.values()].filter(
    (tip) => tip.ref === name && supersedes.includes(tip.commit),
  );
  return [
    ...leaving,
    { ref: name, commit, replacedBundleIds: replaced.flatMap((tip) => tip.bundleIds) },
  ];
}
