// The app in the kept homes. It uses whatever of a package leaves something behind.
import {
  AccessLevel,
  defineContract,
  definePackage,
  defineTable,
  defineTool,
  deviceVar,
  groupVar,
  newid,
  readPackageVar,
  SystemNotifications,
  SystemScheduler,
  userVar,
  writePackageVar,
  z,
  zodFileId,
  zodPeerId,
} from '@orvel-app/orvel-sdk/define';
import { orvel, version } from '../package.json';

/**
 * Both ids come from package.json, which the screen, the route and the tests read as well, so a
 * changed id reaches all of them together.
 */
const { contractId, packageId } = orvel;

const Plants = defineTable({
  name: 'Plants',
  primaryKeyName: 'plantId',
  schema: z.object({ plantId: zodPeerId, name: z.string(), picture: zodFileId.optional() }),
});
const Votes = defineTable({
  name: 'Votes',
  primaryKeyName: 'voteId',
  signedBy: 'voterId',
  signedKey: ['subject'],
  schema: z.object({ voteId: zodPeerId, voterId: zodPeerId, subject: z.string() }),
});
const Diary = defineTable({
  name: 'Diary',
  primaryKeyName: 'entryId',
  localOnly: true,
  schema: z.object({ entryId: zodPeerId, text: z.string() }),
});

/**
 * One variable of each scope. Their order counts, since look answers with the values in it: once
 * Ann has painted 'Mind the cat' in the group, Ben's look gives that text for the group's sign and
 * '' for the other two.
 */
const signs = [
  groupVar('onTheGate', { defaultValue: '' }),
  userVar('onTheShed', { defaultValue: '' }),
  deviceVar('onTheBench', { defaultValue: '' }),
];

const look = defineTool({
  name: 'look',
  usageDescription: 'Shows all that the garden has.',
  accessLevel: AccessLevel.Writer,
  inputSchema: z.object({}),
  outputSchema: z.object({
    version: z.string(),
    plants: z.array(z.string()),
    pictures: z.array(z.string()),
    votes: z.array(z.string()),
    diary: z.array(z.string()),
    signs: z.array(z.string()),
  }),
  async handler(_input, ctx) {
    // Each list is sorted by the field that look answers with, so that whole answers can be
    // compared, whichever device wrote first.
    const plants = await Plants(ctx).list({}, { sortBy: ['name'] });
    const votes = await Votes(ctx).list({}, { sortBy: ['subject'] });
    const diary = await Diary(ctx).list({}, { sortBy: ['text'] });
    // A plant without a picture adds nothing to pictures, so that list can be shorter than plants:
    // Apple with a picture and Pear without one give two names and one file id.
    return {
      version,
      plants: plants.map(({ name }) => name),
      pictures: plants.flatMap(({ picture }) => picture ?? []),
      votes: votes.map(({ subject }) => subject),
      diary: diary.map(({ text }) => text),
      signs: await Promise.all(signs.map(readPackageVar)),
    };
  },
});

/** A tool that only does something. */
function action<const Name extends string, Schema extends z.AnyZodObject>(
  name: Name,
  inputSchema: Schema,
  act: (input: z.output<Schema>, ctx: Parameters<typeof Plants>[0]) => unknown,
) {
  return defineTool({
    name,
    usageDescription: `Lets somebody ${name}.`,
    accessLevel: AccessLevel.Writer,
    inputSchema,
    outputSchema: z.object({}),
    // What act answers is dropped, but it is awaited, so a write that fails also fails the tool.
    async handler(input, ctx) {
      await act(input, ctx);
      return {};
    },
  });
}

const said = z.object({ text: z.string() });

/**
 * remind takes at out of its input and hands the rest to ring: { at: 5, text: 'x' } schedules ring
 * with { text: 'x' }. So whatever ring requires must also be in what remind accepts, which is why
 * both build on said.
 */
const tools = [
  look,
  action('plant', z.object({ name: z.string(), picture: zodFileId.optional() }), (plant, ctx) =>
    Plants(ctx).save({ ...plant, plantId: newid() }),
  ),
  action('vote', z.object({ subject: z.string() }), ({ subject }, ctx) =>
    Votes(ctx).save({ voteId: newid(), voterId: ctx.callerUserId ?? '', subject }),
  ),
  action('paint', said, ({ text }) =>
    Promise.all(signs.map((sign) => writePackageVar(sign, text))),
  ),
  action('ring', said, async ({ text }, ctx) => {
    // The entry and the notification carry the same text, so a reminder that has rung can be
    // looked for in both.
    await Diary(ctx).save({ entryId: newid(), text });
    await SystemNotifications(ctx).tools.notify({ level: 'quiet', title: text });
  }),
  action('remind', said.extend({ at: z.number() }), ({ at, ...payload }, ctx) =>
    SystemScheduler(ctx).tools.schedule({ at, contractId, version: 1, toolName: 'ring', payload }),
  ),
];

export const contract = defineContract({
  contractId,
  version: 1,
  name: 'Garden',
  tables: [Plants, Votes],
  tools,
});

const appNavs = [{ name: 'Garden', iconClassName: 'bi bi-flower1', navigationPath: 'app' }];

export default definePackage({ packageId, version, appNavs }, (pkg) => {
  pkg.provides(contract);
  // The Diary is added to the package and not to the contract, whose tables are Plants and Votes.
  pkg.tables(Diary);
  pkg.consumes(SystemNotifications);
  pkg.consumes(SystemScheduler);
});
