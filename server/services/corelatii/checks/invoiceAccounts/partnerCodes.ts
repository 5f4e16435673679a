/*
 * Finds journal lines whose partner code is of the wrong kind, absent, or the company's own. Each
 * rule pairs fixed texts from one table with a database condition that picks suspect lines and a
 * `finding` that words them. Two rules are constants; the other two are built by
 * `partnerIsAnother`, since they need the company's code, and come from one template filled in for
 * suppliers and for customers.
 */
import { cuiCanonic } from '../../../../../contract/companyCodes.ts';
import { round2 } from '../../../../utils/money.ts';
import type { JournalLine, LineRule } from '../lineRules.ts';
import { markup, optional, prefixCondition, rulesOf, text } from '../shared.ts';
import { entryOf, sections } from './naming.ts';

/**
 * The rules below look these texts up by code. The title of an all-clear stands here but its
 * details stand with the rule, so a change of meaning touches both places. The tips hold HTML
 * tags.
 */
export const partnerCodeRules = rulesOf({
  'CNT-007': {
    finds: 'Linii din jurnal cu un cod de furnizor care are prefixul clienților (08).',
    category: 'Conturi eronate',
    law: sections.journal,
    allClear: { title: 'Niciun ID de furnizor cu prefix de client în jurnal' },
    tips: [
      'Corectați codul din <strong>fișa furnizorului</strong> (la firmele românești, <code>00</code> urmat de CUI) și exportați din nou fișierul.',
    ],
  },
  'CNT-008': {
    finds: 'Linii din jurnal fără niciun partener: codul furnizorului și cel al clientului sunt goale sau 0.',
    category: 'Conturi eronate',
    law: sections.journal,
    allClear: { title: 'ID furnizor sau client completat în jurnal' },
    tips: [
      'Alegeți partenerul pe linia notei și exportați din nou fișierul; unde nota nu are niciunul, programul trebuie să scrie codul propriei firme.',
    ],
  },
  'CNT-009': {
    finds: 'Plăți către furnizori care poartă codul firmei în locul celui al furnizorului.',
    category: 'Conturi eronate',
    law: sections.journal,
    allClear: { title: 'Fără ID propriu la plăți către furnizori (cont 40x)' },
    tips: ['Alegeți furnizorul pe nota de plată, în locul propriei firme, și exportați din nou fișierul.'],
  },
  'CNT-010': {
    finds: 'Încasări de la clienți care poartă codul firmei în locul celui al clientului.',
    category: 'Conturi eronate',
    law: sections.journal,
    allClear: { title: 'Fără ID propriu la încasări de la clienți (cont 41x)' },
    tips: ['Alegeți clientul pe nota de încasare, în locul propriei firme, și exportați din nou fișierul.'],
  },
});

/** No supplier has a code with the prefix of the customers. */
export const supplierPrefix: LineRule = {
  rule: partnerCodeRules['CNT-007'],
  journal: {
    where: prefixCondition('supplier_id', ['08']),
    // It never returns null, so the condition on the prefix alone decides which lines are
    // reported.
    finding: (line) => ({
      title: text`ID furnizor eronat (prefix 08): ${entryOf(line)}`,
      details:
        markup`SupplierID ${line.supplier_id} începe cu prefixul 08 care se folosește numai la clienți, ` +
        markup`nu la furnizori.${optional(' Descriere: ', beginningOf(line))}`,
    }),
  },
  allClear: { details: 'Niciun SupplierID din jurnal nu începe cu prefixul 08 (prefix clienți)' },
};

/** Every journal line names a supplier or a customer. */
export const partnerNamed: LineRule = {
  rule: partnerCodeRules['CNT-008'],
  journal: {
    where: "customer_id IN ('', '0') AND supplier_id IN ('', '0')",
    // Both codes must be blank or exactly "0": a line with customer "0" and a filled supplier
    // passes, and so does a code such as "00".
    finding: (line) => ({
      title: text`ID furnizor/client ambele 0: ${entryOf(line)}`,
      details:
        markup`Tranzacția ${entryOf(line)} are SupplierID și CustomerID ambele 0 sau goale. ` +
        markup`Cel puțin unul trebuie completat.${optional(' Descriere: ', beginningOf(line))}`,
    }),
  },
  allClear: { details: 'Nicio linie din jurnal nu are simultan SupplierID și CustomerID = 0' },
};

/** Who pays a supplier or is paid by a customer names him, not himself. */
export function partnerIsAnother(cui: string): LineRule[] {
  // A company whose code has no canonical form gets neither rule, as there is nothing to compare
  // partners with; CNT-009 and CNT-010 are then absent from the list that is applied.
  const own = cuiCanonic(cui);
  if (own === '') return [];
  return settlements.map(({ rule, accounts, side, amountIs, column, id, partner, when }) => ({
    rule,
    journal: {
      where: `${prefixCondition('account_id', [accounts])} AND ${side} <> 0 AND INSTR(${column}, ?) > 0`,
      parameters: [own],
      // INSTR only narrows the lines, because the own code may be part of a longer one: with
      // 123456 as own code, 91234567 passes the query but is another company. Comparing canonical
      // forms settles it, and null drops the line.
      finding(line) {
        if (cuiCanonic(line[column]) !== own) return null;
        const amount = round2(line[side]);
        return {
          title: text`ID ${id} = ID propriu: ${entryOf(line)}`,
          details:
            markup`La ${when} (cont ${line.account_id}) veți completa ID ${partner}, nu ID-ul propriu ` +
            markup`(${own}). Veți avea erori de corelații în declarație. ${amountIs}: ${amount} RON.` +
            markup`${optional(' Comp. parteneri — ', beginningOf(line))}`,
          found: amount,
        };
      },
    },
    allClear: {
      details: `Niciun ${amountIs.toLowerCase()} din jurnal pe cont ${accounts}x nu folosește ID-ul propriu ca ${id}ID`,
    },
  }));
}

/**
 * A debit on 40x lessens what a supplier is owed, and a credit on 41x what a customer owes, so
 * these sides stand for payments and receipts. `as const` keeps `side` and `column` as literal
 * field names, without which `line[side]` and `line[column]` would not type-check.
 * `partnerIsAnother` reads the table only when called, so it may stand below it.
 */
const settlements = [
  {
    rule: partnerCodeRules['CNT-009'],
    accounts: '40',
    side: 'debit_amount',
    amountIs: 'Debit',
    column: 'supplier_id',
    id: 'Supplier',
    partner: 'furnizor',
    when: 'plăți furnizor',
  },
  {
    rule: partnerCodeRules['CNT-010'],
    accounts: '41',
    side: 'credit_amount',
    amountIs: 'Credit',
    column: 'customer_id',
    id: 'Customer',
    partner: 'client',
    when: 'încasări clienți',
  },
] as const;

/** The first 60 characters of a line's description, as they are shown: a reference such as "&amp;" is one. */
function beginningOf({ description }: JournalLine): string {
  // The reference is tried before the single character, so a cut never falls inside one: 59
  // letters followed by "&amp;x" give the letters and "&amp;". `[^]` also takes line breaks, and
  // the `u` flag counts a character outside the basic plane as one instead of splitting it. Zero
  // repeats are allowed, so an empty description gives an empty text.
  return /^(?:&#?\w{1,8};|[^]){0,60}/u.exec(description)?.[0] ?? '';
}
