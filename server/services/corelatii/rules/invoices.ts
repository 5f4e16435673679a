/*
 * Declares, as plain data, the rules on invoice lines and their journal lines, and hands the whole
 * table to rulesOf when the module loads. The rules here have no title of their own; the titles
 * shown belong to allClear, the message for a check that found nothing. A rule names its legal
 * basis either as a single law or as a laws object, from which one basis is picked by key. The
 * constants below must stand before the table, since its literal reads them at once.
 */
import { rulesOf } from './rule.ts';

/**
 * Basis of the rules that judge journal lines, CNT-007 to CNT-017, even where the subject is a
 * supplier, a customer or a tax code known from invoices.
 */
const journal = 'D.406 ANAF - Structura GeneralLedgerEntries';
/**
 * Serves as law where only purchase invoices are judged, CNT-003 to CNT-005. In CNT-002, CNT-006,
 * CNT-018 and CNT-019 it enters laws by shorthand, so this constant's name is also the key:
 * renaming it changes the key by which the basis is chosen.
 */
const purchase = 'D.406 ANAF - Structura PurchaseInvoices';
/**
 * Appears only next to purchase in the laws objects, where its name likewise becomes the key.
 */
const sales = 'D.406 ANAF - Structura SalesInvoices';

/**
 * Shared by both duplicate rules; DUB-001 alone carries the allClear message, so a clean result is
 * reported under that one code.
 */
const recordedTwice = 'Risc fiscal - înregistrare dublă';
/** What each threshold between inventory items and fixed assets rests on. */
const assetThreshold = {
  2500: 'OMFP 1802/2014 - Definiție imobilizări corporale',
  5000: 'OG 16/2022 art. I pct. 2 (modificare Legea 15/1994) — plafon 5.000 RON din 2026',
};

/** The accounts, codes, taxes and amounts of invoice lines and of the journal lines that book them. */
export const invoiceRules = rulesOf({
  'CNT-001': {
    category: 'Conturi eronate',
    law: 'D.406 ANAF - Structura GeneralLedgerAccounts',
    allClear: { title: 'Toate conturile din facturi există în planul de conturi', law: 'D.406 ANAF' },
  },
  'CNT-002': {
    category: 'Conturi eronate',
    laws: { purchase, sales },
    allClear: { title: 'Conturile liniilor diferă de contul partenerului' },
  },
  'CNT-003': {
    category: 'Conturi eronate',
    law: purchase,
    allClear: { title: 'Niciun cont de venit pe facturi cumpărare (debit)' },
  },
  'CNT-004': {
    category: 'Conturi eronate',
    law: purchase,
    allClear: { title: 'Cursuri valutare corecte pe facturi cumpărare' },
  },
  'CNT-005': {
    category: 'Conturi eronate',
    law: purchase,
    allClear: { title: 'Curs valutar corect pe facturi RON' },
  },
  'CNT-006': {
    category: 'Conturi eronate',
    laws: { purchase, sales },
    allClear: { title: 'Valori corecte pe facturi' },
  },
  'CNT-007': {
    category: 'Conturi eronate',
    law: journal,
    allClear: { title: 'ID furnizori corecte în jurnal' },
  },
  'CNT-008': {
    category: 'Conturi eronate',
    law: journal,
    allClear: { title: 'ID furnizor/client corecte în jurnal' },
  },
  'CNT-009': {
    category: 'Conturi eronate',
    law: journal,
    allClear: { title: 'ID furnizor corect la plăți (cont 40x)' },
  },
  'CNT-010': {
    category: 'Conturi eronate',
    law: journal,
    allClear: { title: 'ID client corect la încasări (cont 41x)' },
  },
  'CNT-011': {
    category: 'TaxCode eronat',
    law: journal,
    allClear: { title: 'TaxType completat pe conturi de venit' },
  },
  'CNT-012': {
    category: 'TaxCode eronat',
    law: journal,
    allClear: { title: 'TaxCode completat pe conturi de venit' },
  },
  'CNT-013': {
    category: 'Conturi eronate',
    law: journal,
    allClear: { title: 'Cursuri valutare corecte pe debit în jurnal' },
  },
  'CNT-014': {
    category: 'TaxCode eronat',
    law: journal,
    allClear: { title: 'TaxCode corect pe conturi 401/4111' },
  },
  'CNT-015': {
    category: 'Conturi eronate',
    law: journal,
    allClear: { title: 'TaxCode consistent cu TaxType 3xx' },
  },
  'CNT-016': {
    category: 'Conturi eronate',
    law: journal,
    allClear: { title: 'TaxType 301/302 corect asociat la 4423/4424' },
  },
  'CNT-017': {
    category: 'TaxCode eronat',
    law: journal,
    allClear: { title: 'TaxCode valid pe conturi venituri/cheltuieli (jurnal)' },
  },
  'CNT-018': {
    category: 'TaxCode eronat',
    laws: { purchase, sales },
    allClear: { title: 'TaxCode valid pe conturi venituri/cheltuieli (facturi)' },
  },
  'CNT-019': {
    category: 'Conturi eronate',
    laws: { purchase, sales },
    allClear: { title: 'Conturi corecte pe facturi (venituri/cheltuieli)' },
  },

  'DUB-001': {
    category: 'Facturi dublate',
    law: recordedTwice,
    allClear: { title: 'Nu s-au detectat facturi dublate' },
  },
  'DUB-002': { category: 'Facturi dublate', law: recordedTwice },

  'PLF-001': { category: 'Erori contabile', status: 'avertisment', laws: assetThreshold },
  'PLF-002': { category: 'Erori contabile', status: 'avertisment', laws: assetThreshold },
});
