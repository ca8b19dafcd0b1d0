/*
 * Lists the contracts that an app is waiting for, each with the installed packages that could
 * provide it and those that could be added. NeedSections draws an InstalledRow or an AddRow for
 * each package. An installed provider that lacks contracts itself gets NeedSections again beneath
 * its row, so the screen follows the chain of needs down to a provider with nothing missing.
 * Attempts to add or turn on a package end in onAttempt whether they succeed or fail, so the
 * parent can bring the needs up to date.
 */
import type {
  ContractNeed,
  InstalledProvider,
  PackageToAdd,
} from '../../../../sdk/contracts/system/packages-shape';
import { missingContractLabel } from '../../../../sdk/package-loading/requirements';
import type { PackageRuntimeStatus } from '../../../../sdk/package-loading/runtime-state';
import { joinNames } from '../../../../sdk/util/text';
import { summarized } from '../../../base/abridged';
import { useTool } from '../../../base/hooks/use-tool';
import { packagesContract } from '../../../clients/packages';
import { Icon } from '../../../components/icon';
import { goToTabPath } from '../../../navigation/navigate';
import { AddAction, OfferRow } from '../offer-row';
import { addPackage, mayAdd, packageToAddDisplay } from '../packages-to-add';
import { providersToAdd } from './providers-to-add';
import { useAppDisplay } from './use-app-display';

export interface NeedContext {
  /**
   * Whoever has the needs shown. In a nested list it is the provider one level up, not the app at
   * the top.
   */
  appName: string;
  groupLabel: string;
  canAdd: boolean;
  /** Called after every attempt to add a package or turn one on. */
  onAttempt(): void;
}

/**
 * Each phrase completes "Installed in …, but …", hence the small first letter and the missing full
 * stop. A status without an entry gets the general phrase in InstalledRow.
 */
const PHRASES_BY_STATUS: Partial<Record<PackageRuntimeStatus, string>> = {
  waiting: "it's waiting too",
  disabled: "it's turned off",
  failed: "it couldn't start on this device",
  unsupported: "this device can't run it",
  unavailable: "it's still downloading to this device",
};

/** One section for each missing contract, with the packages that could provide it. */
export function NeedSections({ needs, ...context }: { needs: ContractNeed[] } & NeedContext) {
  // The key includes the version, so two versions of one contract get a section each.
  return needs.map((need) => (
    <section
      key={`${need.contractId} ${need.version}`}
      className="orvel-waiting-need"
      aria-label={`Needs ${missingContractLabel(need)}`}
    >
      <h2 className="h6 mb-1 text-break">
        <Icon name="bi-plug" className="me-2" />
        {missingContractLabel(need)}
      </h2>
      {need.description && <div className="orvel-waiting-desc">{summarized(need.description)}</div>}
      {Boolean(need.providerPackageIds?.length) && (
        <div className="orvel-waiting-desc">
          {context.appName} names which packages may provide it.
        </div>
      )}
      {need.installed.map((provider) => (
        <InstalledRow key={provider.packageId} provider={provider} {...context} />
      ))}
      {need.toAdd.map((entry) => (
        <AddRow key={entry.packageId} entry={entry} {...context} />
      ))}
      {need.installed.length + need.toAdd.length === 0 && (
        <div className="orvel-waiting-none">
          None of your groups has a package that provides it.
        </div>
      )}
    </section>
  ));
}

function InstalledRow({ provider, ...context }: { provider: InstalledProvider } & NeedContext) {
  const { packageId, name, status, reason, cycle, missing = [] } = provider;
  const { appName, groupLabel, canAdd, onAttempt } = context;
  const look = useAppDisplay(packageId, name);
  // Turning on calls installPackage with the id alone, whereas addPackage also names the group to
  // copy from.
  const turnOn = useTool(() => packagesContract.tools.installPackage({ packageId }), {
    onSuccess: onAttempt,
    onError: onAttempt,
  });
  const phrase = PHRASES_BY_STATUS[status] ?? "it isn't running on this device";

  // A disabled package gets Turn on if the user may add packages. Other states get Details, as
  // does a disabled package for a user without that right. A waiting one gets no button, since its
  // own missing contracts are listed beneath it.
  const action =
    status === 'disabled' && canAdd ? (
      <button
        type="button"
        className="orvel-get-apps-add"
        disabled={turnOn.pending}
        onClick={() => void turnOn.run()}
      >
        {turnOn.pending ? 'Turning on…' : 'Turn on'}
      </button>
    ) : (
      status !== 'waiting' && (
        <button
          type="button"
          className="btn btn-link btn-sm"
          onClick={() => goToTabPath(`packages/${packageId}`)}
        >
          Details
        </button>
      )
    );

  // A cycle has its own explanation, which replaces both the status phrase and the reason. In the
  // nested list appName has to come after the spread context, or the needs would be put down to
  // the outer app.
  return (
    <div className="orvel-waiting-provider">
      <OfferRow look={look} title={name} error={turnOn.error?.message} action={action}>
        <div className="orvel-waiting-desc">
          {cycle
            ? `It needs ${appName} too, so neither can start. One of them has to stop requiring the other: tell their authors.`
            : `Installed in ${groupLabel}, but ${phrase}.`}
        </div>
        {reason && status !== 'waiting' && !cycle && (
          <div className="orvel-waiting-desc">{reason}</div>
        )}
      </OfferRow>
      {missing.length > 0 && (
        <div className="orvel-waiting-chain">
          <NeedSections needs={missing} {...context} appName={name} />
        </div>
      )}
    </div>
  );
}

/**
 * Offers a package of another group together with the providers it needs. One plan from
 * providersToAdd feeds the text, the question in mayAdd and the adding itself, so these three
 * agree on the packages concerned.
 */
function AddRow({ entry, groupLabel, canAdd, onAttempt }: { entry: PackageToAdd } & NeedContext) {
  const display = packageToAddDisplay(entry);
  const { add, unmet } = providersToAdd(entry);
  // The plan ends with the entry itself, so all but the last are the extras: disk, maps, trips
  // leaves disk and maps to be mentioned.
  const otherTitles = add.slice(0, -1).map((other) => packageToAddDisplay(other).title);
  // An absent version leaves a falsy item, which filter(Boolean) drops below so that no separator
  // stands without text.
  const facts = [
    `In ${entry.sourceName}`,
    entry.version && `v${entry.version}`,
    summarized(entry.description),
  ];
  const adding = useTool(
    async () => {
      // Adds one at a time in the order of the plan, so a provider is in the group before the
      // package that needs it. A failure stops the loop, and what was added before it stays. That
      // is one reason why onError has to report the attempt too.
      for (const item of add) await addPackage(item);
      // Gives useTool a truthy result, which is what switches the button to Added.
      return true;
    },
    { onSuccess: onAttempt, onError: onAttempt },
  );

  return (
    <OfferRow
      look={display}
      title={display.title}
      error={adding.error?.message}
      action={
        <AddAction
          addLabel={`Add ${display.title} to ${groupLabel}`}
          doneText={adding.result ? 'Added' : undefined}
          isUnsupported={entry.unsupportedHere}
          isAdding={adding.pending}
          onAdd={canAdd ? async () => (await mayAdd(add)) && adding.run() : undefined}
        />
      }
    >
      <div className="orvel-waiting-desc">{facts.filter(Boolean).join(' · ')}</div>
      {otherTitles.length > 0 && (
        <div className="orvel-waiting-desc">
          Adding it adds {joinNames(otherTitles)} too, which it needs.
        </div>
      )}
      {unmet.length > 0 && (
        <div className="orvel-waiting-desc text-warning-emphasis">
          It needs {joinNames(unmet)} as well, which none of your groups has.
        </div>
      )}
    </OfferRow>
  );
}
