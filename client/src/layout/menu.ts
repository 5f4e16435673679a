/*
 * Holds the side menu as two fixed lists, one for users and one for administrators, and hands out
 * the one that fits. `sideMenu` picks the list by role and passes its entries through `isOffered`,
 * which asks at that moment whether the client runs in the desktop shell. The order in the lists
 * is the order on the screen, since filtering keeps it.
 */
import { inDesktopShell } from '../api/desktop.ts';
import type { RouteName } from '../router.ts';

export interface MenuEntry {
  icon: string;
  label: string;
  /** The manual is no page of the client: it opens as a document. */
  route: RouteName | 'Manual';
  /** Where the guided tour points. */
  tour?: string;
  /** A window event for a page that stays alive behind its entry. */
  event?: string;
  /**
   * Either `true` or left out; an entry without it is offered everywhere.
   */
  webOnly?: true;
}

export interface MenuSection {
  /**
   * The opening section of both menus goes without one.
   */
  title?: string;
  entries: MenuEntry[];
}

/**
 * Route names are checked against `RouteName` by the type, so a renamed page shows up here when
 * types are checked. Icons may repeat; they identify nothing.
 */
const userMenu: MenuSection[] = [
  { entries: [{ icon: '🏠', label: 'Dashboard principal', route: 'Dashboard' }] },
  {
    title: 'SAF-T',
    entries: [
      { icon: '📊', label: 'Dashboard SAF-T', route: 'DashboardSaft' },
      { icon: '📤', label: 'Verifică o declarație SAF-T', route: 'Upload', tour: 'sidebar-upload' },
      { icon: '📉', label: 'Istoric verificări', route: 'IstoricVerificari' },
      { icon: '📑', label: 'Sinteză sume pe firme', route: 'SintezaFirme' },
      { icon: '🇪🇺', label: 'Statistică UE', route: 'StatisticaUE' },
    ],
  },
  {
    title: 'Declarații fiscale',
    entries: [
      { icon: '📑', label: 'Verificare D394 / D390', route: 'D394', event: 'reset-d394-view' },
      { icon: '📊', label: 'Rapoarte D394 / D390', route: 'RapoarteD394' },
      { icon: '🧾', label: 'e-Factura (SPV)', route: 'Efactura' },
    ],
  },
  {
    title: 'Analiză',
    entries: [
      { icon: '👥', label: 'Portofoliu clienți', route: 'PortofoliuClienti' },
      { icon: '📦', label: 'Analiză produse', route: 'AnalizaProduse' },
      { icon: '📈', label: 'Comparație perioade', route: 'ComparatiePeriode' },
      { icon: '📊', label: 'Dashboard Multi-Perioadă', route: 'DashboardMultiPerioada' },
      { icon: '🏛️', label: 'Situații consolidate', route: 'GrupHolding' },
    ],
  },
  {
    title: 'Instrumente',
    entries: [
      { icon: '👁️', label: 'Monitorizare Parteneri', route: 'MonitorizareParteneri' },
      { icon: '📅', label: 'Calendar Fiscal', route: 'CalendarFiscal' },
      { icon: '🔍', label: 'Verificare CUI', route: 'Onrc' },
      { icon: '🔎', label: 'Verificare Bulk CUI', route: 'VerificareBulk' },
      { icon: '🏷️', label: 'Coduri CAEN', route: 'OnrcCaen' },
    ],
  },
  {
    title: 'Configurare',
    entries: [
      { icon: '⚙️', label: 'Setări', route: 'Setari' },
      { icon: '🔌', label: 'API & Integrare', route: 'ApiIntegrare', webOnly: true },
      { icon: '📝', label: 'Jurnal Activitate', route: 'AuditLog' },
    ],
  },
  { title: 'AI', entries: [{ icon: '🤖', label: 'Asistent AI', route: 'AsistentAI' }] },
  {
    title: 'Ajutor',
    entries: [
      { icon: '💬', label: 'Suport', route: 'Suport' },
      { icon: '📖', label: 'Manual Utilizare', route: 'Manual' },
      { icon: 'ℹ️', label: 'Despre', route: 'Despre' },
    ],
  },
];

/**
 * Not an extension of the user menu but a replacement: an administrator gets these entries alone,
 * so a page meant for both, such as `Setari`, has to stand in both lists.
 */
const adminMenu: MenuSection[] = [
  {
    entries: [
      { icon: '🛡️', label: 'Administrare', route: 'Admin' },
      { icon: '🔧', label: 'Admin ONRC', route: 'AdminOnrc' },
      { icon: '📊', label: 'Situații financiare', route: 'SituatiiFinanciare' },
      { icon: '⚙️', label: 'Setări', route: 'Setari' },
    ],
  },
];

/** The side menu of a user or an administrator. */
export function sideMenu(isAdmin: boolean): MenuSection[] {
  // Builds new sections and leaves the constants whole, so a later call can filter afresh. A
  // section that lost all its entries would remain as a bare title; "Configurare" keeps two in the
  // desktop program.
  return (isAdmin ? adminMenu : userMenu).map((section) => ({
    ...section,
    entries: section.entries.filter(isOffered),
  }));
}

/** The desktop program lacks some pages. */
export function isOffered({ webOnly }: Pick<MenuEntry, 'webOnly'>): boolean {
  // The shell is asked only for entries marked `webOnly`.
  return !(webOnly && inDesktopShell());
}
