/*
 * Lists the cards of the home page with their links, and drops the links that isOffered refuses.
 * The list is built anew on each call, because one link depends on the last import.
 */
import { isOffered, type MenuEntry } from '../../../layout/menu.ts';

/**
 * Takes its fields from the menu's own entries, so that isOffered can judge these links by the
 * same webOnly mark as the menu.
 */
interface ModuleLink extends Pick<MenuEntry, 'label' | 'route' | 'webOnly'> {
  /**
   * Needed by a route that opens one particular record, such as ImportDetail.
   */
  params?: { id: string };
}

interface Module {
  icon: string;
  title: string;
  text: string;
  /** Where the guided tour points. */
  tour?: string;
  /** The first is the main one. */
  links: ModuleLink[];
}

/** The ways into the application. */
export function modules(lastImportId: string): Module[] {
  // Held as a list of one or none, so that spreading it into the SAF-T card adds nothing when
  // there is no import to go back to.
  const lastImport: ModuleLink[] = lastImportId
    ? [{ label: 'Continuă ultimul import', route: 'ImportDetail', params: { id: lastImportId } }]
    : [];
  const all: Module[] = [
    {
      icon: '🧾',
      title: 'SAF-T',
      text: 'Verificare fișiere SAF-T, erori, balanță, jurnal, facturi și rapoarte contabile.',
      tour: 'saft-card',
      links: [
        { label: 'Dashboard SAF-T', route: 'DashboardSaft' },
        { label: 'Verifică SAF-T', route: 'Upload' },
        { label: 'Istoric verificări', route: 'IstoricVerificari' },
        ...lastImport,
      ],
    },
    {
      icon: '📑',
      title: 'Declarații fiscale',
      text: 'Import, validare și corelare pentru declarațiile D394 și D390.',
      tour: 'declarations-card',
      links: [
        { label: 'Verificare D394 / D390', route: 'D394' },
        { label: 'Rapoarte', route: 'RapoarteD394' },
        { label: 'Corelație cu SAF-T', route: 'CorelatieD394' },
      ],
    },
    {
      icon: '🛠️',
      title: 'Instrumente',
      text: 'Monitorizare parteneri, comparație perioade și calendar fiscal.',
      tour: 'tools-card',
      links: [
        { label: 'Monitorizare parteneri', route: 'MonitorizareParteneri' },
        { label: 'Comparație perioade', route: 'ComparatiePeriode' },
        { label: 'Calendar fiscal', route: 'CalendarFiscal' },
      ],
    },
    {
      icon: '⚙️',
      title: 'Configurare',
      text: 'Administrarea firmelor, setări cont și integrare API.',
      links: [
        { label: 'Firme', route: 'Firme' },
        { label: 'Setări', route: 'Setari' },
        { label: 'API & Integrare', route: 'ApiIntegrare', webOnly: true },
      ],
    },
  ];
  // Filtering keeps the order, so the main link stays first as long as it is offered itself.
  return all.map((module) => ({ ...module, links: module.links.filter(isOffered) }));
}
