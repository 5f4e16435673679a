/*
 * Works out the trail of links above a page from a table that gives each page a label and a
 * parent. The trail is built from the page upwards, one parent at a time, while the addresses come
 * from the router's own paths. All crumbs are filled from the parameters of the current route, so
 * a child page must carry its ancestors' parameters under the same names.
 */
import type { RouteLocationNormalized } from 'vue-router';
import { clientRoutes, type RouteName } from '../router.ts';

interface Crumb {
  /**
   * A function where the name depends on the address: `cui` 123 gives "Partener 123".
   */
  label: string | ((params: Record<string, string>) => string);
  /**
   * Absent at a root. Following the parents must end at one, since the climb does not look for
   * circles.
   */
  parent?: RouteName;
}

/** The pages and their places: under the home page, under an import, and the few elsewhere. */
const breadcrumbTable = {
  Dashboard: { label: 'Acasă' },
  ...under('Dashboard', {
    DashboardSaft: 'Dashboard SAF-T',
    Upload: 'Verifică declarație SAF-T',
    IstoricVerificari: 'Istoric verificări',
    SintezaFirme: 'Sinteză sume pe firme',
    StatisticaUE: 'Statistică UE',
    Efactura: 'e-Factura (SPV)',
    D394: 'Verificare D394 / D390',
    RapoarteD394: 'Rapoarte D394 / D390',
    ComparatiePeriode: 'Comparație perioade',
    DashboardMultiPerioada: 'Dashboard Multi-Perioadă',
    GrupHolding: 'Situații consolidate',
    MonitorizareParteneri: 'Monitorizare Parteneri',
    CalendarFiscal: 'Calendar Fiscal',
    Onrc: 'Verificare CUI',
    VerificareBulk: 'Verificare Bulk CUI',
    OnrcCaen: 'Coduri CAEN',
    Setari: 'Setări',
    ApiIntegrare: 'API & Integrare',
    AuditLog: 'Jurnal Activitate',
    AsistentAI: 'Asistent AI',
    Suport: 'Suport',
    Despre: 'Despre',
    ContulMeu: 'Contul Meu',
    CorelatieD394: 'Corelație D394',
    Firme: 'Gestiune Firme',
    ImportDetail: 'Import',
  }),
  ...under('ImportDetail', {
    Verificari: 'Verificări',
    Balanta: 'Balanță',
    Jurnal: 'Jurnal',
    Facturi: 'Facturi',
    Bilant: 'Bilanț',
    CashFlow: 'Cash-Flow',
    RaportFurnizori: 'Raport Furnizori',
    RaportClienti: 'Raport Clienți',
    GenerareD390: 'Generare D390',
    GenerareD394: 'Generare D394',
    ComparareDeclaratii: 'Comparare Declarații',
    RiscFiscal: 'Risc Fiscal',
    SimulareControl: 'Simulare Control',
    TimelineAudit: 'Timeline Audit',
    FacturiFictive: 'Facturi Fictive',
    SankeyFlow: 'Flux Sankey',
    RatiouriFinanciare: 'Rațiouri Financiare',
    BreakEven: 'Break-Even',
    PredictieAnaf: 'Predicție ANAF',
    HeatmapCalendar: 'Heatmap Calendar',
    RaportNarativ: 'Raport Narativ',
    OptimizareFiscala: 'Optimizare Fiscală',
  }),
  ...under('MonitorizareParteneri', { PartenerDetalii: ({ cui }) => `Partener ${cui}` }),
  ...under('Firme', { FirmaDetalii: 'Detalii Firmă' }),
  ...under('Onrc', { OnrcFirmaCui: ({ cui }) => `Firmă ${cui}`, OnrcFirmaInm: 'Firmă' }),
  ...under('OnrcCaen', { OnrcCaenFirme: ({ cod }) => `CAEN ${cod}` }),
  Admin: { label: 'Administrare' },
  ...under('Admin', { AdminOnrc: 'Admin ONRC' }),
};

/** The pages that have a place, and with it a name. */
export type PlacedRoute = keyof typeof breadcrumbTable;

/** The way from the root to a page; empty for a page without a place. */
export function breadcrumbTrail(route: Pick<RouteLocationNormalized, 'name' | 'params'>) {
  // Makes every value a string; a repeated parameter, which the router gives as an array, is
  // joined with commas.
  const params = Object.fromEntries(Object.entries(route.params).map(([key, value]) => [key, String(value)]));
  const trail: { label: string; to: string }[] = [];
  let name = route.name as RouteName | undefined;
  // For `Verificari` this visits the page, then `ImportDetail`, then `Dashboard`. Each goes in at
  // the front, so the result reads Acasă, Import, Verificări. A page missing from the table stops
  // the loop at once and leaves the trail empty.
  for (let crumb = crumbOf(name); name && crumb; crumb = crumbOf(name)) {
    const label = typeof crumb.label === 'string' ? crumb.label : crumb.label(params);
    trail.unshift({ label, to: address(name, params) });
    name = crumb.parent;
  }
  return trail;
}

function crumbOf(name: RouteName | undefined): Crumb | undefined {
  // The wider type allows a lookup by any route name and makes a missing entry show up as
  // undefined.
  const table: Partial<Record<RouteName, Crumb>> = breadcrumbTable;
  return name && table[name];
}

/**
 * Gives a group of pages the same parent. The cast restores the exact names that `Object.entries`
 * loses, and `PlacedRoute` depends on them.
 */
function under<Name extends RouteName>(parent: RouteName, labels: Record<Name, Crumb['label']>) {
  const crumbs = Object.entries<Crumb['label']>(labels).map(([name, label]) => [name, { label, parent }]);
  return Object.fromEntries(crumbs) as Record<Name, Crumb>;
}

function address(name: RouteName, params: Record<string, string>): string {
  const path = clientRoutes.find((route) => route.name === name)?.path ?? '/';
  // With `id` set to "a b", a segment `:id` becomes `a%20b`; a missing parameter leaves the
  // segment empty.
  return path.replace(/:(\w+)/g, (_, key: string) => encodeURIComponent(params[key] ?? ''));
}
