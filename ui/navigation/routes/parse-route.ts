export interface ParsedRoute {
  /** The path, with no slash at either end. */
  pathname: string;
  query: URLSearchParams;
}

/** A route is a path with optional query parameters. It may be written as a link: `#path`. */
export function parseRoute(route?: string | null): ParsedRoute {
  const [path, query] = splitRoute((route ?? '').trim().replace(/^\/?#/, ''));
  // Tried only where a run of slashes begins: from each of them, a long run would take quadratic time.
  return {
    pathname: path.trim().replace(/^\/+|(?<!\/)\/+$/g, ''),
    query: new URLSearchParams(query),
  };
}

/** The texts before and after the first "?", as they are written. */
export function splitRoute(route: string): [path: string, query: string] {
  const mark = route.indexOf('?');
  return mark < 0 ? [route, ''] : [route.slice(0, mark), route.slice(mark + 1)];
}

export function joinRoute(path: string, query: URLSearchParams): string {
  const queryText = query.toString();
  return queryText ? `${path}?${queryText}` : path;
}
