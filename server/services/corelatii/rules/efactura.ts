/*
 * Holds the texts and severities for matching the file's invoices with the e-Factura archive. The
 * codes run in parallel: EF-001 to EF-005 are about sales and EF-101 to EF-105 about purchases,
 * with the same last digit for the same situation, namely missing from the file, missing from the
 * archive, different amount, older than the archive and too recent. EF-000, EF-OK and EF-SUM speak
 * of the comparison as a whole. A change to one side usually has a counterpart on the other,
 * though severities can differ: EF-001 sets no status, while EF-101 is a warning.
 */
import { rulesOf } from './rule.ts';

/**
 * What the comparison with the user's e-invoices can say. It is worked out apart from the other checks, and above
 * them, since it knows the archive.
 */
const category = 'e-Factura (SPV)';
/**
 * Shared by all rules of the group through the shorthand `law`. EF-OK passes it a second time
 * inside `allClear`, next to the title for a clean comparison.
 */
const law = 'OUG 120/2021 (RO e-Factura)';

/**
 * Which entries need tips follows from their status. Those marked 'info' can do without, as they
 * ask for no correction: invoices outside the archive or too recent can't be compared at all.
 * EF-001 has no status, so index.test.ts fails if its tips are removed, and EF-OK passes without
 * tips only because that test names it as an exception. The name and the call must also stay
 * together as `const efacturaRules = rulesOf(`, exported, since the same test finds groups by that
 * text and then imports them by name.
 */
export const efacturaRules = rulesOf({
  'EF-000': {
    finds: 'Compararea cu e-Factura așteaptă aducerea facturilor din SPV.',
    category,
    law,
    status: 'info',
    title: 'Corelare e-Factura — în așteptare',
  },
  'EF-001': {
    finds: 'Facturi emise prin e-Factura care lipsesc din vânzările fișierului.',
    category,
    law,
    title: 'Factură emisă în e-Factura, lipsă din SAF-T (vânzări)',
    tips: [
      'Căutați factura în <strong>registrul de vânzări</strong>: poate fi înregistrată în altă lună sau sub alt număr.',
      'Dacă a fost înregistrată după export, generați din nou fișierul SAF-T.',
      'O factură trimisă din greșeală se anulează cu o <strong>factură de stornare</strong>, transmisă și ea în SPV.',
    ],
  },
  'EF-002': {
    finds: 'Facturi de vânzare din fișier fără corespondent în e-Factura.',
    category,
    law,
    status: 'avertisment',
    title: 'Factură de vânzare din SAF-T fără corespondent în e-Factura',
    tips: [
      'Verificați în programul de facturare dacă trimiterea a fost <strong>respinsă</strong>: o factură cu erori nu ajunge la client.',
      'Transmiteți factura chiar dacă termenul de 5 zile lucrătoare a trecut: amenda crește cu numărul de facturi netransmise.',
    ],
  },
  'EF-003': {
    finds: 'Facturi de vânzare cu altă sumă în e-Factura decât în fișier.',
    category,
    law,
    status: 'avertisment',
    title: 'Diferență de sumă e-Factura ↔ SAF-T (vânzări)',
    tips: [
      'Comparați liniile facturii din SPV cu <strong>nota contabilă</strong>: lipsește de obicei o reducere, un avans sau o cotă de TVA.',
      'Factura corectată după trimitere cere o stornare și o factură nouă în SPV.',
    ],
  },
  'EF-004': {
    finds: 'Facturi de vânzare mai vechi decât arhiva e-Factura, care nu pot fi comparate.',
    category,
    law,
    status: 'info',
    title: 'Facturi de vânzare necorelabile — în afara acoperirii arhivei e-Factura',
  },
  'EF-005': {
    finds: 'Facturi de vânzare prea recente ca să fie deja în e-Factura.',
    category,
    law,
    status: 'info',
    title: 'Facturi de vânzare prea recente pentru corelare',
  },
  'EF-101': {
    finds: 'Facturi primite prin e-Factura care lipsesc din achizițiile fișierului.',
    category,
    law,
    status: 'avertisment',
    title: 'Factură primită în e-Factura, lipsă din SAF-T (achiziții)',
    tips: [
      'Înregistrați factura, sau căutați-o sub alt număr ori la alt furnizor din <strong>registrul de cumpărări</strong>.',
      'O factură care nu vă aparține se refuză printr-un <strong>mesaj către emitent</strong> în SPV.',
    ],
  },
  'EF-102': {
    finds: 'Facturi de achiziție din fișier fără corespondent în e-Factura.',
    category,
    law,
    status: 'avertisment',
    title: 'Factură de achiziție din SAF-T fără corespondent în e-Factura',
    tips: [
      'Cereți furnizorului <strong>indexul de încărcare</strong> al facturii în SPV.',
      'Verificați numărul și codul fiscal cu care a fost înregistrată factura.',
    ],
  },
  'EF-103': {
    finds: 'Facturi de achiziție cu altă sumă în e-Factura decât în fișier.',
    category,
    law,
    status: 'avertisment',
    title: 'Diferență de sumă e-Factura ↔ SAF-T (achiziții)',
    tips: [
      'Comparați liniile facturii din SPV cu <strong>nota contabilă</strong>: lipsește de obicei o reducere, un transport sau o cotă de TVA.',
    ],
  },
  'EF-104': {
    finds: 'Facturi de achiziție mai vechi decât arhiva e-Factura, care nu pot fi comparate.',
    category,
    law,
    status: 'info',
    title: 'Facturi de achiziție necorelabile — în afara acoperirii arhivei e-Factura',
  },
  'EF-105': {
    finds: 'Facturi de achiziție prea recente ca să fie deja în e-Factura.',
    category,
    law,
    status: 'info',
    title: 'Facturi de achiziție prea recente pentru corelare',
  },
  'EF-OK': {
    finds: 'Facturile din fișier concordă cu cele din e-Factura.',
    category,
    law,
    allClear: { title: 'Corelare e-Factura ↔ SAF-T', law },
  },
  'EF-SUM': {
    finds: 'Sumar al comparării cu e-Factura.',
    category,
    law,
    status: 'info',
    title: 'Sumar corelare e-Factura',
  },
});
