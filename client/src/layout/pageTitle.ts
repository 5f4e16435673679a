import type { RouteLocationNormalized } from 'vue-router';
import type { FilePart } from '../../../contract/fileContents.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import { filePeriod } from '../parts/import/currentImport.ts';
import type { RouteName } from '../router.ts';
import { breadcrumbTrail, type PlacedRoute } from './breadcrumbs.ts';

/** The pages without a place among the breadcrumbs, every one; all others are called as there. */
const furtherNames: Record<Exclude<RouteName, PlacedRoute>, string> = {
  Login: 'Autentificare',
  Register: 'Creare cont',
  ForgotPassword: 'Parolă uitată',
  ResetPassword: 'Resetare parolă',
  SsoLogin: 'Autentificare',
  NotFound: 'Pagina nu există',
  PortofoliuClienti: 'Portofoliu clienți',
  AnalizaProduse: 'Analiză produse',
  SituatiiFinanciare: 'Situații financiare',
};

/** What the browser's tab says: the page, and the firm and period that it speaks of. */
export function pageTitle(
  route: Pick<RouteLocationNormalized, 'name' | 'params' | 'path'>,
  record: (FilePart & Pick<ImportRow, 'company_name' | 'perioada'>) | null,
): string {
  const page =
    breadcrumbTrail(route).at(-1)?.label ?? furtherNames[route.name as Exclude<RouteName, PlacedRoute>];
  const about =
    route.path.startsWith('/import/') && record ? [record.company_name, filePeriod(record)] : ['Corvanta'];
  return [page, ...about].filter(Boolean).join(' · ');
}
