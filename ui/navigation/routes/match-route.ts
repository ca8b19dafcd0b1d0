import type { ZodTypeAny } from 'zod';
import { resultOr } from '../../../sdk/util/errors';

export type UIProps = Record<string, unknown>;

/** The properties by which a view is looked up. A kind that is left out, or is "*", matches any. */
export interface UIRouteRequest {
  path?: string;
  /** "screen" for a whole screen, "field" for the viewer or editor of one value. */
  uiCategory?: string;
  uiSubcategory?: string;
  /** "view" or "edit". */
  uiEditMode?: string;
  props?: UIProps;
}

/** Says for which requests a view is shown. */
export interface IOrvelUIRoute extends Omit<UIRouteRequest, 'props'> {
  packageId: string;
  orvelUIId: string;
  /** A prefix, or a regular expression written as `/expression/flags`. */
  path?: string;
  propsSchema?: ZodTypeAny;
  isMatch?(props: UIProps, request: UIRouteRequest): boolean;
  /** Higher routes are tried first; 0 when absent. */
  priority?: number;
  /** The screen takes its group from the `groupId` parameter, so no switch of group is needed. */
  opensAnyGroup?: boolean;
}

const KINDS = ['uiEditMode', 'uiCategory', 'uiSubcategory'] as const;

export function isRouteMatch(route: IOrvelUIRoute, request: UIRouteRequest, props: UIProps) {
  return (
    KINDS.every((kind) => isKindMatch(route[kind], request[kind])) &&
    (!route.path || isPathMatch(route.path, request.path)) &&
    (!route.propsSchema || route.propsSchema.safeParse(props).success) &&
    (!route.isMatch || Boolean(route.isMatch(props, request)))
  );
}

function isKindMatch(offered?: string, wanted?: string): boolean {
  return !wanted || wanted === '*' || offered === '*' || offered === wanted;
}

function isPathMatch(pattern: string, path?: string): boolean {
  if (!path) return false;
  return patternToExpression(pattern)?.test(path) ?? path.startsWith(pattern);
}

function patternToExpression(pattern: string): RegExp | undefined {
  const [, source, flags] = /^\/(.+)\/([gimsuy]{0,6})$/.exec(pattern) ?? [];
  return resultOr(undefined, () => (source === undefined ? undefined : new RegExp(source, flags)));
}
