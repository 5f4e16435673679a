/*
 * Builds the client's vue-router from one table of addresses and decides at each navigation
 * whether the page may open. The table feeds three things: the types of valid names and paths, the
 * route records with their page components, and the flags that the guard reads. The guard keeps no
 * state of its own; it looks up the stored token and user each time and answers with true or with
 * another route. vue-router runs it again for that other route, so every redirect has to end at a
 * page the guard lets through.
 */
import {
  createRouter,
  createWebHistory,
  type RouteLocation,
  type RouteLocationRaw,
  type RouteRecordRaw,
} from 'vue-router';
import { inDesktopShell } from './api/desktop.ts';
import { pages } from './pages/index.ts';
import { rememberPlace } from './stores/place.ts';
import { isSignedOutElsewhere, storedToken, storedUser } from './stores/session.ts';
import { whenLongEnough } from './ui/logic/place.ts';

/**
 * Merges two flags into vue-router's own type, so that the table and the guard agree on them. Both
 * can only be true: a page without a flag leaves it out, and the guard takes the missing value as
 * no.
 */
declare module 'vue-router' {
  interface RouteMeta {
    /** Reachable signed out. */
    public?: true;
    /** For administrators only. */
    admin?: true;
  }
}

/** Every address below "/app". */
const addresses = [
  { path: '/login', name: 'Login', meta: { public: true } },
  { path: '/register', name: 'Register', meta: { public: true } },
  { path: '/forgot-password', name: 'ForgotPassword', meta: { public: true } },
  { path: '/reset-password', name: 'ResetPassword', meta: { public: true } },
  { path: '/sso', name: 'SsoLogin', meta: { public: true } },
  { path: '/', name: 'Dashboard' },
  { path: '/dashboard-saft', name: 'DashboardSaft' },
  { path: '/upload', name: 'Upload' },
  { path: '/import/:id', name: 'ImportDetail', props: true },
  { path: '/import/:id/verificari', name: 'Verificari', props: true },
  { path: '/import/:id/balanta', name: 'Balanta', props: true },
  { path: '/import/:id/jurnal', name: 'Jurnal', props: true },
  { path: '/import/:id/facturi', name: 'Facturi', props: true },
  { path: '/import/:id/bilant-contabil', name: 'Bilant', props: true },
  { path: '/import/:id/cash-flow', name: 'CashFlow', props: true },
  { path: '/import/:id/raport-furnizori', name: 'RaportFurnizori', props: true },
  { path: '/import/:id/raport-clienti', name: 'RaportClienti', props: true },
  { path: '/import/:id/generare-d390', name: 'GenerareD390', props: true },
  { path: '/import/:id/generare-d394', name: 'GenerareD394', props: true },
  { path: '/d394', name: 'D394' },
  { path: '/d394/rapoarte', name: 'RapoarteD394' },
  { path: '/calendar-fiscal', name: 'CalendarFiscal' },
  { path: '/monitorizare', name: 'MonitorizareParteneri' },
  { path: '/partener/:cui', name: 'PartenerDetalii', props: true },
  { path: '/setari', name: 'Setari' },
  { path: '/contul-meu', name: 'ContulMeu' },
  { path: '/correlatie-d394', name: 'CorelatieD394' },
  { path: '/verificare-bulk', name: 'VerificareBulk' },
  { path: '/comparatie', name: 'ComparatiePeriode' },
  { path: '/istoric-verificari', name: 'IstoricVerificari' },
  { path: '/sinteza-firme', name: 'SintezaFirme' },
  { path: '/audit-log', name: 'AuditLog' },
  { path: '/firme', name: 'Firme' },
  { path: '/firme/:id', name: 'FirmaDetalii', props: true },
  { path: '/api-integrare', name: 'ApiIntegrare' },
  { path: '/admin', name: 'Admin', meta: { admin: true } },
  { path: '/suport', name: 'Suport' },
  { path: '/despre', name: 'Despre' },
  { path: '/import/:id/comparare-declaratii', name: 'ComparareDeclaratii', props: true },
  { path: '/import/:id/risc-fiscal', name: 'RiscFiscal', props: true },
  { path: '/import/:id/simulare-control', name: 'SimulareControl', props: true },
  { path: '/import/:id/timeline', name: 'TimelineAudit', props: true },
  { path: '/dashboard-multi-perioade', name: 'DashboardMultiPerioada' },
  { path: '/situatii-consolidate', name: 'GrupHolding' },
  { path: '/import/:id/facturi-fictive', name: 'FacturiFictive', props: true },
  { path: '/import/:id/sankey', name: 'SankeyFlow', props: true },
  { path: '/import/:id/ratiouri', name: 'RatiouriFinanciare', props: true },
  { path: '/import/:id/break-even', name: 'BreakEven', props: true },
  { path: '/import/:id/predictie-anaf', name: 'PredictieAnaf', props: true },
  { path: '/import/:id/heatmap', name: 'HeatmapCalendar', props: true },
  { path: '/import/:id/raport-narativ', name: 'RaportNarativ', props: true },
  { path: '/import/:id/optimizare-fiscala', name: 'OptimizareFiscala', props: true },
  { path: '/statistica-ue', name: 'StatisticaUE' },
  { path: '/portofoliu-clienti', name: 'PortofoliuClienti' },
  { path: '/analiza-produse', name: 'AnalizaProduse' },
  { path: '/admin/situatii-financiare', name: 'SituatiiFinanciare' },
  { path: '/efactura', name: 'Efactura' },
  { path: '/asistent-ai', name: 'AsistentAI' },
  { path: '/onrc', name: 'Onrc', meta: { public: true } },
  { path: '/onrc/firma/cui/:cui', name: 'OnrcFirmaCui', meta: { public: true }, props: true },
  { path: '/onrc/firma/inm/:cod', name: 'OnrcFirmaInm', meta: { public: true }, props: true },
  { path: '/onrc/caen', name: 'OnrcCaen', meta: { public: true } },
  { path: '/onrc/caen/:cod', name: 'OnrcCaenFirme', meta: { public: true }, props: true },
  { path: '/admin/onrc', name: 'AdminOnrc', meta: { admin: true } },
  { path: '/:unknown(.*)*', name: 'NotFound' },
] as const;

/**
 * The single names survive because the table is "as const"; otherwise this would be plain string,
 * and a misspelt name in goTo would compile.
 */
export type RouteName = (typeof addresses)[number]['name'];
/**
 * These are the patterns as written: "/import/:id" belongs to the type, "/import/7" does not.
 */
export type RoutePath = (typeof addresses)[number]['path'];

/**
 * The spread carries "props: true" along, which hands ":id" to the page as a prop. The component
 * is found by the route's name, so a new row in the table needs an entry in pages under the same
 * name.
 */
export const clientRoutes: RouteRecordRaw[] = addresses.map((address) => ({
  ...address,
  component: pages[address.name],
}));

/** A page is built anew when its address names something else: another import, partner or firm. */
export function pageKey({ name, params }: Pick<RouteLocation, 'name' | 'params'>): string {
  // Import 7 gives "ImportDetail/7" and import 8 "ImportDetail/8". Query and hash take no part, so
  // a change in them alone leaves the key as it was.
  return [String(name), ...Object.values(params)].join('/');
}

/**
 * The guard is in place before the router is handed out, so the first navigation passes through it
 * too. The table's paths are relative to the base: "/login" appears in the browser as
 * "/app/login".
 */
export function createClientRouter() {
  const router = createRouter({
    history: createWebHistory('/app/'),
    routes: clientRoutes,
    // A new page starts at its top; "back" returns to where the reader was.
    async scrollBehavior(to, from, saved) {
      // vue-router passes a saved position only for back and forward. A falsy result of the wait
      // is returned as it is, and then nothing scrolls.
      if (saved) return (await whenLongEnough(saved.top)) && saved;
      // With the same path only query or hash can differ, and the reader stays at the current
      // position.
      return to.path === from.path ? false : { top: 0 };
    },
  });
  router.beforeEach(navigationGuard);
  return router;
}

/**
 * Of the public pages only Login and Register are absent, so these two send a signed-in person
 * onwards. The elements are unknown because a route's name may also be a symbol or missing;
 * "satisfies" still checks the spelling.
 */
const openWhileSignedIn = new Set<unknown>([
  'ResetPassword',
  'ForgotPassword',
  'SsoLogin',
  'Onrc',
  'OnrcFirmaCui',
  'OnrcFirmaInm',
  'OnrcCaen',
  'OnrcCaenFirme',
] satisfies RouteName[]);

/** Decides only what the client shows; the server checks token and role on every request. */
export function navigationGuard(to: Pick<RouteLocation, 'name' | 'meta'>): true | RouteLocationRaw {
  // Read anew at each navigation, so a sign-in or sign-out in another window counts from the next
  // one. Without a readable user record there is no role, and the person is treated as no
  // administrator.
  const signedIn = storedToken() !== null;
  const isAdmin = storedUser()?.role === 'admin';

  // This comes before the question of sign-in: somebody signed out is sent to Dashboard first, and
  // the second run of the guard leads from there to Login.
  if (to.name === 'ApiIntegrare' && inDesktopShell()) return goTo('Dashboard');
  // NotFound has no public flag, so an unknown address also takes a signed-out visitor to Login.
  // Login itself is public, which ends the redirect.
  if (!to.meta.public && !signedIn) {
    // The browser's address still belongs to the page being left, and rememberPlace reads it from
    // there.
    if (isSignedOutElsewhere()) rememberPlace();
    return goTo('Login');
  }
  if (to.meta.public && signedIn && !openWhileSignedIn.has(to.name))
    return goTo(isAdmin ? 'Admin' : 'Dashboard');
  // This rule and the next cannot chase each other: the first needs an administrator, the second
  // somebody who is none.
  if (to.name === 'Dashboard' && isAdmin) return goTo('Admin');
  if (to.meta.admin && !isAdmin) return goTo('Dashboard');
  return true;
}

/**
 * Taking a RouteName rather than a string lets the compiler refuse a redirect to a route that is
 * not in the table.
 */
function goTo(name: RouteName): RouteLocationRaw {
  return { name };
}
