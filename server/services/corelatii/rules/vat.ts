/*
 * Supplies the fixed wording of three VAT rules: titles, legal basis, severity and the first steps
 * an accountant should take. The record goes through rulesOf, which copies each key into its rule
 * as the code, so a code is written once and the type of the result knows exactly these keys.
 * Nothing is calculated here, and the tips are HTML.
 */
import { rulesOf } from './rule.ts';

/**
 * Shared by the finding and the all-clear of TVA-002, so that both cite the same articles.
 */
const collectedVat = 'Cod Fiscal art.297-300';

/**
 * TVA-002 asks for all sections because it compares invoices with the ledger; the other two leave
 * needs out and so require the ledger. TVA-004 has neither a title nor an all-clear text, so its
 * results must name themselves. Each entry sets a status, without which its findings would count
 * as errors.
 */
export const vatRules = rulesOf({
  'TVA-002': {
    needs: 'all sections',
    category: 'TVA',
    title: 'TVA colectat facturi ≠ Cont TVA colectat',
    status: 'avertisment',
    law: collectedVat,
    allClear: { title: 'TVA colectat facturi = Cont TVA colectat', law: collectedVat },
    tips: [
      'Deschideți facturile din listă și comparați TVA de pe factură cu linia <code>4427</code> (sau <code>4428</code>, la TVA la încasare) din nota lor contabilă.',
      'Cu TVA contabilizat 0, căutați întâi în nota facturii: TVA-ul poate sta pe alt cont, de pildă direct pe <code>4423</code>.',
      'Dacă factura nu are notă sau poartă alt <code>TransactionID</code> decât nota ei, refaceți legătura dintre ele.',
      'La stornări, verificați că TVA apare în notă cu minus pe creditul contului <code>4427</code> sau cu plus pe debitul lui.',
    ],
  },
  'TVA-003': {
    category: 'TVA',
    title: 'Cote TVA nestandard detectate',
    status: 'avertisment',
    law: 'Cod Fiscal art.291 - Cotele de TVA (cote valide RO: 0%, 5%, 9%, 11%, 19%, 21%)',
    allClear: { title: 'Cotele TVA sunt conforme', law: 'Cod Fiscal art.291' },
    tips: [
      'Din 1 august 2025 cota standard este 21%, iar cea redusă 11%; înainte au fost 19%, 9% și 5%. Verificați cota din <strong>nomenclatorul de taxe</strong> al programului.',
      'O cotă veche (20%, 24%) se folosește numai la regularizarea facturilor de atunci: dacă nu aveți astfel de regularizări, înlocuiți codul de taxă în facturile semnalate.',
      'TVA facturat de un furnizor din alt stat, cu cota acelui stat, nu este TVA românesc: înregistrați factura la valoarea totală, fără <code>4426</code>.',
    ],
  },
  'TVA-004': {
    category: 'TVA',
    status: 'avertisment',
    law: 'Cod Fiscal - Obligații de plată TVA',
    tips: [
      'Căutați în <strong>extrasul de cont</strong> plata TVA pentru perioada precedentă (<code>4423 = 5121</code>); termenul este data de 25 a lunii următoare perioadei fiscale.',
      'Dacă datoria s-a stins prin compensare cu TVA de recuperat, verificați că există nota <code>4423 = 4424</code>.',
      'Comparați soldul contului <code>4423</code> cu <strong>fișa pe plătitor</strong> din SPV: pentru restanță curg dobânzi și penalități.',
    ],
  },
});
