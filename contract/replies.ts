/**
 * Every subject's file maps its routes ("GET /imports/:id", below the mount that it names) to their
 * replies: the server's routers and the client's requests both take their types from there.
 */

/** The whole answer of a route that only does something. */
export interface Done {
  success: true;
}

/** What a page of a long list tells of the whole list. */
export interface Paging {
  total: number;
  page: number;
  limit: number;
  /** 0 when nothing matches. */
  totalPages: number;
}

/** Server-sent events, each of them an `Event` as JSON. */
export interface EventStream<Event> {
  events: Event;
}

/** A file that the browser saves or shows; a link or a new window asks for it. */
export type Download = Blob;

/** A page that the server writes itself. */
export type HtmlPage = string;

/** The browser goes on to another page. */
export interface Leaving {
  to: string;
}
