/*
 * Describes the rules for suspicious patterns: category, legal ground, severity and, for some, the
 * title to show when nothing was found. Entries are put together from small shared objects by
 * spreading, and later keys win, so an entry's own values must follow the spreads. EOQ-001 relies
 * on this: it takes 'avertisment' from `ofWhole` and then lowers it to 'info'. Rules that don't
 * spread `ofWhole`, such as ANT-001 or DUB-003, carry no demand for all sections. Most entries
 * have no title here. The law of CHF-001 is read from the legal limits when the module loads, so
 * its wording is changed there.
 */
import { legalLimits } from '../../../data/legalLimits.ts';
import { rulesOf } from './rule.ts';

/** What is missing or out of proportion shows in whole books alone, not in one segment of several. */
const ofWhole = { needs: 'all sections', status: 'avertisment' } as const;
/**
 * Carries no status, unlike `dating`, so each user has to bring one: FGN-001 gets it from
 * `ofWhole`, and CRN-001 sets its own because it doesn't ask for all sections. Without a status, a
 * rule would also need tips to pass index.test.ts.
 */
const numbering = { category: 'Facturi emise — numerotare' } as const;
/**
 * Has a status but no `needs`, so both dating rules apply to a single segment as well as to whole
 * books.
 */
const dating = { category: 'Datarea înregistrărilor', status: 'avertisment' } as const;

/** Patterns that point to manipulated books, to undeclared work or to an inspection. */
export const anomalyRules = rulesOf({
  'FGN-001': {
    ...ofWhole,
    ...numbering,
    law: 'Cod Fiscal art.319; OMFP 2634/2015 — regimul intern de numerotare a facturilor',
    allClear: { title: 'Serii de facturi continue' },
  },
  'ANT-001': {
    ...dating,
    law: 'Legea 82/1991 art.6 — înregistrare cronologică; practică de audit ISA 240',
    allClear: { title: 'Fără antedatări' },
  },
  'ANT-002': { ...dating, law: 'Legea 82/1991 art.6 — înregistrare cronologică și sistematică' },
  'STR-001': {
    ...ofWhole,
    category: 'Stornări vânzări',
    law: 'Legea 82/1991; practică de audit — analiza stornărilor',
    allClear: { title: 'Stornări în limite normale' },
  },
  'CFC-001': {
    ...ofWhole,
    category: 'Compensări client-furnizor',
    law: 'HG 685/1999 — compensări; Cod Fiscal art.11 — substanța economică',
  },
  'FPS-001': {
    ...ofWhole,
    category: 'Activitate fără salariați',
    law: 'Legea 53/2003 — Codul Muncii; indiciu risc muncă nedeclarată',
  },
  'CHF-001': {
    ...ofWhole,
    category: 'Chirii persoane fizice',
    law: `${legalLimits.rentTax.law} — impozit pe veniturile din cedarea folosinței bunurilor, reținere la sursă`,
  },
  'DIU-001': {
    ...ofWhole,
    category: 'Diurne și deplasări',
    law: 'Cod Fiscal art.76 alin.(2) lit.k) — plafon diurnă; OG 16/2022 — recalificare',
  },
  'FIR-001': {
    category: 'Facturi recurente identice',
    status: 'avertisment',
    law: 'Cod Fiscal art.11, art.25 — substanța economică și deductibilitatea serviciilor',
  },
  'DUB-003': {
    category: 'Facturi dublate',
    status: 'info',
    law: 'Risc fiscal — dublă înregistrare/deducere',
  },
  'CAV-001': {
    ...ofWhole,
    category: 'Cheltuieli în avans',
    law: 'OMFP 1802/2014 pct.345 — contabilitatea cheltuielilor în avans; principiul independenței exercițiului',
  },
  'RMB-001': {
    ...ofWhole,
    category: 'Profil rambursare TVA',
    law: 'Cod Fiscal art.303; OPANAF 3699/2015 — analiza de risc la rambursare',
  },
  'AMO-001': {
    ...ofWhole,
    category: 'Amortizare vs active',
    law: 'HG 2139/2004 — catalogul duratelor normale de funcționare',
  },
  'STK-001': {
    ...ofWhole,
    category: 'Stoc marfă',
    title: 'Descărcare de gestiune (607) peste stocul de marfă disponibil',
    law: 'Legea 82/1991; OMFP 1802/2014 — contabilitatea stocurilor',
  },
  'CRN-001': {
    ...numbering,
    status: 'avertisment',
    law: 'Cod Fiscal art.319 — emiterea facturilor; OMFP 2634/2015',
  },
  'EOQ-001': {
    ...ofWhole,
    category: 'Facturare finală de trimestru',
    status: 'info',
    law: 'Analiză de risc — comportament de raportare',
  },
  'COL-001': {
    ...ofWhole,
    category: 'Colaboratori persoane fizice',
    law: 'Cod Fiscal art.7 pct.1 — activitate dependentă; Legea 53/2003',
  },
  'CSH-001': {
    ...ofWhole,
    category: 'Sold casă',
    law: 'Legea 82/1991 art.7 — inventarierea; OG 26/2000; practică de control',
  },
});
