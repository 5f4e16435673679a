/*
 * Describes which accounts an invoice line may not be posted on: one missing from the chart, the
 * partner's own, a revenue on a purchase or an expense on a sale. Each rule joins its texts from
 * `invoiceAccountRules` with an SQL condition that selects the suspicious lines, the columns by
 * which repeated lines count once, and a function that words the finding. Nothing here queries the
 * database; the rules are handed out as data. Where purchases and sales are judged alike,
 * `toInvoices` serves both, otherwise each direction has a condition of its own.
 */
import { toInvoices, type InvoiceLine, type LineRule, type Objection } from '../lineRules.ts';
import { invoiceKinds, markup, optional, prefixCondition, rulesOf, text } from '../shared.ts';
import { invoiceOf, nameOfInvoice, numberOf, sections } from './naming.ts';

/**
 * The texts that do not depend on a line. CNT-002 and CNT-019 look at both directions and take
 * `laws` by section, while CNT-003 looks at purchases alone and names the one section. The titles
 * of `allClear` stand here, their details on the line rules below. Tips contain markup.
 */
export const invoiceAccountRules = rulesOf({
  'CNT-001': {
    finds: 'Linii de factură pe conturi care lipsesc din planul de conturi.',
    needs: 'all sections',
    category: 'Conturi eronate',
    law: 'D.406 ANAF - Structura GeneralLedgerAccounts',
    allClear: { title: 'Toate conturile din facturi există în planul de conturi', law: 'D.406 ANAF' },
    tips: [
      'Adăugați contul în planul de conturi al programului sau corectați-l pe linia facturii, apoi exportați din nou fișierul.',
    ],
  },
  'CNT-002': {
    finds: 'Linii de factură pe același cont cu cel al partenerului.',
    needs: 'posted documents',
    category: 'Conturi eronate',
    laws: sections,
    allClear: { title: 'Conturile liniilor diferă de contul partenerului' },
    tips: [
      'Treceți pe linie contul a ceea ce s-a cumpărat sau s-a vândut: contul partenerului stă numai în antetul facturii.',
    ],
  },
  'CNT-003': {
    finds: 'Facturi de cumpărare înregistrate pe un cont de venituri.',
    needs: 'posted documents',
    category: 'Conturi eronate',
    law: sections.purchase,
    allClear: { title: 'Niciun cont de venit pe facturi cumpărare (debit)' },
    tips: [
      'Mutați linia pe contul cheltuielii sau al bunului cumpărat. O reducere primită stă pe <strong>creditul</strong> conturilor <code>609</code> sau <code>767</code>.',
    ],
  },
  'CNT-019': {
    finds: 'Facturi de vânzare pe conturi de cheltuieli sau de cumpărare pe conturi de venituri.',
    needs: 'posted documents',
    category: 'Conturi eronate',
    laws: sections,
    allClear: { title: 'Fără venituri pe achiziții și fără cheltuieli pe vânzări' },
    tips: [
      'Mutați linia pe un cont potrivit facturii: cheltuieli sau stocuri la cumpărare, venituri la vânzare.',
      'La o cheltuială refacturată, venitul stă pe <code>704</code> sau <code>708</code>, iar cheltuiala rămâne pe factura primită.',
    ],
  },
});

/** The account of an invoice line stands in the chart of accounts. */
export function accountInChart(importId: number): LineRule {
  // A function and not a constant like the other rules, because the subquery needs the id of the
  // import. `NOT IN` matches no line at all once the list holds a NULL, so the chart's codes must
  // not be NULL. As `once` leaves out the line number, an account missing from the chart is told
  // once for an invoice, even if ten of its lines use it.
  return {
    rule: invoiceAccountRules['CNT-001'],
    ...toInvoices({
      where: `line.account_id <> '' AND line.amount <> 0
        AND line.account_id NOT IN (SELECT account_id FROM conturi WHERE import_id = ?)`,
      parameters: [importId],
      once: ['account_id', 'invoice_no', 'invoice_date'],
      // `line.kind` picks the Romanian word for the direction, since the same function words
      // purchases and sales.
      finding: (line) => ({
        title: text`Cont ${line.account_id} lipsă din planul de conturi`,
        details:
          markup`Factura ${invoiceKinds[line.kind].words.invoice} ${invoiceOf(line)}: contul ` +
          markup`${line.account_id} nu există în secțiunea GLA (planul de conturi). ` +
          'Nu veți putea corela facturile cu jurnalul.',
      }),
    }),
    allClear: { details: 'Verificat conturile din facturile de cumpărare și vânzare, fără liniile de 0 lei' },
  };
}

/** An invoice line and its partner are posted on different accounts. */
export const accountNotPartners: LineRule = {
  rule: invoiceAccountRules['CNT-002'],
  ...toInvoices({
    where: "line.account_id <> '' AND line.account_id = invoice.account_id",
    once: [...nameOfInvoice, 'line_number', 'account_id'],
    // The details append `ului` to the partner's word, so it has to be one that takes this ending,
    // as furnizor and client do.
    finding(line) {
      const { invoice, partner } = invoiceKinds[line.kind].words;
      return {
        title: text`Cont linie = cont ${partner}: ${line.invoice_no}`,
        details:
          markup`Factura ${invoice} ${invoiceOf(line)} linia ${numberOf(line)}: contul liniei ` +
          markup`(${line.account_id}) este identic cu contul ${partner}ului${optional(' (', line.partner, ')')}. ` +
          'Conturile trebuie să fie de natură diferită.',
      };
    },
  }),
  allClear: { details: 'Nicio linie de factură nu are contul identic cu cel al furnizorului/clientului' },
};

/** Below a leu, a line tells what its invoice is rounded by: that may be a revenue or an expense. */
export const isItem = 'ABS(line.amount) >= 1';

/** A purchase does not debit revenues. */
export const noRevenueDebited: LineRule = {
  rule: invoiceAccountRules['CNT-003'],
  purchases: {
    where: `${prefixCondition('line.account_id', ['7'])} AND debit_credit_indicator = 'D' AND amount > 0
      AND ${isItem}`,
    once: [...nameOfInvoice, 'line_number', 'account_id', 'amount'],
    // By the condition only debits of a leu or more get here: 0.40 lei on a revenue account passes
    // as rounding, and a discount received on the credit of 767 is not selected either. The amount
    // is passed on as the value found.
    finding: (line) => ({
      title: text`Cont venit pe fact. cumpărare: ${line.invoice_no}`,
      details:
        markup`Factura cumpărare ${invoiceOf(line)} linia ${numberOf(line)}: contul ${line.account_id} ` +
        markup`este un cont de venit (cls 7) folosit pe debit cu suma ${line.amount} RON` +
        markup`${optional(' (furnizor: ', line.partner, ')')}. ` +
        'Pe facturile de achiziție se folosesc conturi de cheltuieli (cls 6).',
      found: line.amount,
    }),
  },
  allClear: {
    details:
      'Nicio linie de factură cumpărare nu are un leu sau mai mult pe debitul unui cont de venit (cls 7)',
  },
};

/** Purchases are no revenues and sales no expenses; discounts may be. */
export const revenueOrExpense: LineRule = {
  rule: invoiceAccountRules['CNT-019'],
  purchases: noItems({
    prefix: '7',
    except: ['709', '767'],
    kind: 'venituri',
    document: 'achiziție',
    right: 'cheltuieli (cls 6), iar reducerile stau pe 609 sau 767',
  }),
  sales: noItems({
    prefix: '6',
    except: ['609', '667'],
    kind: 'cheltuieli',
    document: 'vânzare',
    right: 'venituri (cls 7), iar reducerile stau pe 709 sau 667',
  }),
  allClear: {
    details:
      'În afara reducerilor și a rotunjirilor sub un leu, nicio factură de achiziție nu folosește conturi de ' +
      'venituri și nicio factură de vânzare nu folosește conturi de cheltuieli.',
  },
};

/**
 * What differs between the two directions of CNT-019: the accounts that are out of place and the
 * words for the message.
 */
interface Items {
  /**
   * Beginning of the codes that do not belong on the document; '7' covers 704 as well as 707.
   */
  prefix: string;
  /** Discounts, also those for early payment. */
  except: string[];
  /**
   * Completes both "Cont … pe factură" in the title and "contul de …" in the details, so it must
   * read well in either.
   */
  kind: string;
  document: string;
  /**
   * Ends the sentence that names the proper accounts. It goes in through a plain template and not
   * through `markup`, so it should stay a fixed text without characters that need escaping.
   */
  right: string;
}

/**
 * Builds one direction of CNT-019. On a purchase, 50 lei on 704 is selected, while the same sum on
 * 767 or 0.40 lei on 704 is not; the sign of the amount plays no part. `revenueOrExpense` calls
 * this while the module loads: the function itself is hoisted, but `isItem` is a constant and has
 * to stay above that call.
 */
function noItems({ prefix, except, kind, document, right }: Items): Objection<InvoiceLine> {
  // Without the line number in `once`, two lines of an invoice with the same account, description
  // and amount make one finding.
  return {
    where: `${isItem} AND ${prefixCondition('line.account_id', [prefix])}
      AND NOT ${prefixCondition('line.account_id', except)}`,
    once: [...nameOfInvoice, 'account_id', 'description', 'amount'],
    finding: (line) => ({
      title: text`Cont ${kind} pe factură ${document}: ${invoiceOf(line)}`,
      details:
        markup`Factura de ${document} ${line.invoice_no}${optional(' (', line.partner, ')')} — linia folosește ` +
        markup`contul de ${kind} ${line.account_id}${optional(' (', line.description, ')')}. Pe facturile de ${document} se ` +
        `folosesc conturi de ${right}. Verificați dacă s-a folosit contul corect.`,
    }),
  };
}
