import { account } from './account.ts';
import { admin } from './admin.ts';
import { analyses } from './analyses.ts';
import { clientKeys } from './clientKeys.ts';
import { declarations } from './declarations.ts';
import { efactura } from './efactura.ts';
import { firms } from './firms.ts';
import { groups } from './groups.ts';
import { apiHttp } from './http.ts';
import { importAnalyses } from './importAnalyses.ts';
import { imports } from './imports.ts';
import { monitoring } from './monitoring.ts';
import { portfolio } from './portfolio.ts';
import { registries } from './registries.ts';
import { reports } from './reports.ts';
import { support } from './support.ts';
import { tradeAnalyses } from './tradeAnalyses.ts';
import { tradeRegisterAdmin } from './tradeRegisterAdmin.ts';
import { uploads } from './uploads.ts';

/**
 * The way of every page and widget to the signed-in server routes. A request gives the HTTP client's
 * response (its body is `data`); a `…Url` builds an address that carries the sign-in token, for a link
 * or a new window. A subject's operations stand in its own file and take their types from its contract.
 */
export const apiClient = {
  get: apiHttp.get,
  post: apiHttp.post,
  put: apiHttp.put,
  patch: apiHttp.patch,
  delete: apiHttp.delete,
  ...uploads,
  ...imports,
  ...reports,
  ...declarations,
  ...efactura,
  ...registries,
  ...monitoring,
  ...firms,
  ...groups,
  ...portfolio,
  ...analyses,
  ...importAnalyses,
  ...tradeAnalyses,
  ...account,
  ...clientKeys,
  ...admin,
  ...support,
  ...tradeRegisterAdmin,
};
