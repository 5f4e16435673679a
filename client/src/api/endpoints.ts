import type { Download, EventStream, HtmlPage } from '../../../contract/replies.ts';

/*
 * A route as the contract writes it ("GET /imports/:id") is all that an operation says about where it asks:
 * the values that its path needs and the type of its reply come from there.
 */

export type Id = number | string;
export type Query = Record<string, string | number | boolean | null | undefined>;

/** The routes of a contract that answer with such a reply. */
export type RouteTo<Reply, Contract> = {
  [Route in keyof Contract]: Contract[Route] extends Reply ? Route : never;
}[keyof Contract] &
  string;

/** Those that answer with JSON. */
export type DataRoute<Contract> = Exclude<
  keyof Contract & string,
  RouteTo<Download | EventStream<unknown> | HtmlPage, Contract>
>;

/** What a request takes along: every value that the route's path names, and the options of its kind. */
export type Sent<Route extends string, Options> = [PathName<Route>] extends [never]
  ? [options?: Options]
  : [options: Record<PathName<Route>, Id> & Options];

type PathName<Path extends string> = Path extends `${string}/:${infer Name}/${infer Rest}`
  ? Name | PathName<`/${Rest}`>
  : Path extends `${string}/:${infer Name}`
    ? Name
    : never;

/** A code with a slash or a blank stays one step of the path. */
export function endpointOf(route: string, values: object): { method: string; path: string } {
  const [method = '', pattern = ''] = route.split(' ');
  const valueOf = new Map<string, unknown>(Object.entries(values));
  const path = pattern.replace(/:(\w+)/g, (_, name: string) => encodeURIComponent(String(valueOf.get(name))));
  return { method, path };
}
