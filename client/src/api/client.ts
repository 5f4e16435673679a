import { account } from './account.ts';
import { admin } from './admin.ts';
import { analyses } from './analyses.ts';
import { declarations } from './declarations.ts';
import { firms } from './firms.ts';
import { imports } from './imports.ts';
import { monitoring } from './monitoring.ts';
import { registries } from './registries.ts';
import { reports } from './reports.ts';
import { uploads } from './uploads.ts';
import { get, patch, post, put, remove } from './requests.ts';

/**
 * The way of every page and widget to the signed-in server routes. A request gives the HTTP client's
 * response (its body is `data`); a `…Url` builds an address that carries the sign-in token, for a link
 * or a new window. A subject's operations stand in its own file. Replies without a type in `contract/` are
 * `unknown` until their page is built.
 */
export const apiClient = {
  get,
  post,
  put,
  patch,
  delete: remove,
  ...uploads,
  ...imports,
  ...reports,
  ...declarations,
  ...registries,
  ...monitoring,
  ...firms,
  ...analyses,
  ...account,
  ...admin,
};
