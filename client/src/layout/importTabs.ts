import type { RouteName } from '../router.ts';

/** The pages of one import, in the order of their tabs. */
export const importTabs: { icon: string; label: string; route: RouteName }[] = [
  { icon: '📋', label: 'Sumar', route: 'ImportDetail' },
  { icon: '✅', label: 'Verificări', route: 'Verificari' },
  { icon: '⚖️', label: 'Balanță', route: 'Balanta' },
  { icon: '📒', label: 'Jurnal', route: 'Jurnal' },
  { icon: '🧾', label: 'Facturi', route: 'Facturi' },
  { icon: '📊', label: 'Bilanț', route: 'Bilant' },
  { icon: '💰', label: 'Cash-Flow', route: 'CashFlow' },
  { icon: '🏢', label: 'Furnizori', route: 'RaportFurnizori' },
  { icon: '👥', label: 'Clienți', route: 'RaportClienti' },
  { icon: '🔗', label: 'Comparare', route: 'ComparareDeclaratii' },
  { icon: '🇪🇺', label: 'D390', route: 'GenerareD390' },
  { icon: '📑', label: 'D394', route: 'GenerareD394' },
];
