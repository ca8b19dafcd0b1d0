/*
 * Shows one view by its id, or the reason why it cannot be shown. The id leads to the owning
 * package, the package to its gate, and the gate decides whether the bundle is loaded. The loaded
 * view itself is read from the registry, not from the load's result. `useKeptView` may then hold
 * on to an older view while it contains somebody's work, which is why the waiting and trust
 * branches apply only when there is no view. All hooks run before the first return, as React
 * requires.
 */
import { useObservable } from '../../base/hooks/use-observable';
import { plainFailure } from '../../base/plain-failure';
import { usePackageScreenGate } from '../../clients/package-states';
import { LoadingIndicator } from '../../components/loading-indicator';
import { allPackages } from '../../navigation/apps/all-packages';
import type { UIProps } from '../../navigation/routes/match-route';
import { orvelUIRoutes, orvelUIsById, packageReloaded } from '../../navigation/routes/registry';
import {
  PackageWaitingNotice,
  PackageWaitingScreen,
} from '../../screens/apps/waiting/package-waiting';
import { TrustQuestion } from '../../screens/packages/trust-question';
import {
  BundleErrorCard,
  FailureCard,
  PropsErrorCard,
  RetryButton,
  UIErrorBoundary,
} from './error-cards';
import { useKeptView } from './use-kept-view';
import { useUIBundle } from './use-ui-bundle';

export interface UIHostProps {
  orvelUIId: string;
  props?: UIProps;
  /** The view is a whole screen, not a part of one. */
  screen?: boolean;
}

/** Shows one view, or else why it cannot be shown. */
export function UIHost({ orvelUIId, props, screen }: UIHostProps) {
  // Subscribing renders the host anew after a package reload, and the value is also passed on to
  // the view as a prop.
  const [__lastPackageReload] = useObservable(packageReloaded);
  const owner = useOwner(orvelUIId);
  const gate = usePackageScreenGate(owner?.packageId);
  const { isLoaded, error, retry } = useUIBundle(owner, gate);
  // A view without an owner is never held up: the second argument is false for it, whatever the
  // gate says.
  const { view, isKept, showNext, typingProps } = useKeptView(
    orvelUIsById.get(orvelUIId),
    Boolean(owner && (gate.missing || gate.needsTrust)),
  );
  const { content: Content, propsSchema } = view ?? {};

  if (owner && !view && gate.missing) {
    const Waiting = screen ? PackageWaitingScreen : PackageWaitingNotice;
    return <Waiting packageId={owner.packageId} missing={gate.missing} />;
  }
  if (owner && !view && gate.needsTrust) return <TrustQuestion packageId={owner.packageId} />;
  // The order of the cases matters: without an owner nothing is ever loaded, so the indicator
  // would never end. After that an error comes before the loading state.
  if (!Content) {
    if (!owner)
      return <p className="p-3">Could not find package that owns orvelUIId {orvelUIId}</p>;
    // Where the package lacks its screens the failure is put in plain words; otherwise the card
    // with stack trace and ids appears.
    if (error && gate.lacksScreens)
      return (
        <FailureCard heading={`Could not open ${owner.name}`}>
          <p className="mb-0">{plainFailure(error)}</p>
          <RetryButton label="Try Again" onClick={retry} />
        </FailureCard>
      );
    if (error)
      return <BundleErrorCard orvelUIId={orvelUIId} owner={owner} error={error} retry={retry} />;
    // A bundle can load well and still register nothing under this id.
    return isLoaded ? <p className="p-3">Component not found</p> : <LoadingIndicator />;
  }

  // The reload value comes last, so it wins over a prop of the same name.
  const allProps = { ...props, __lastPackageReload };
  const names = {
    orvelUIId,
    packageName: owner?.name,
    componentName: Content.displayName || Content.name,
  };
  // Serves as a check only: the view receives `allProps` as they are, so defaults or conversions
  // in the schema do not reach it.
  const check = propsSchema?.safeParse(allProps);
  if (!check?.success)
    return <PropsErrorCard {...names} props={allProps} schemaError={check?.error} />;
  // The wrapping `div` is there to catch typing and pasting for `useKeptView`; `display: contents`
  // keeps it from adding a box to the layout. The notice stands outside it, and its button gives
  // up the kept view for the next one.
  return (
    <>
      {isKept && owner && (
        <div className="orvel-waiting-notice sticky-top bg-body mb-3" role="status">
          {gate.missing
            ? `${owner.name} has stopped. Copy what you have typed or recorded here before you close it.`
            : `${owner.name} has been updated. Save or copy what you have typed or recorded here before you open the new version.`}{' '}
          <button type="button" className="btn btn-link p-0 align-baseline" onClick={showNext}>
            {gate.missing ? 'Close it' : 'Open it'}
          </button>
        </div>
      )}
      <div style={{ display: 'contents' }} {...typingProps}>
        <UIErrorBoundary {...names} resetKey={Content}>
          <Content {...allProps} />
        </UIErrorBoundary>
      </div>
    </>
  );
}

/** The package that a view belongs to. A built-in one has none. */
function useOwner(orvelUIId: string) {
  const [routes] = useObservable(orvelUIRoutes);
  const [packages] = useObservable(allPackages);
  // A built-in view's route names no package, so this is undefined and the search below finds
  // none.
  const ownerId = routes.find((route) => route.orvelUIId === orvelUIId)?.packageId;
  return packages.find(({ packageId }) => packageId === ownerId);
}
