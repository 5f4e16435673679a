import { prefixCondition } from '../shared.ts';
import { nameOfInvoice, numberOf, words } from './lines.ts';
import { escaped, optional, toInvoices, type Rule, type Run } from './rule.ts';

const category = 'Conturi eronate';

/** The account of an invoice line stands in the chart of accounts. */
export function accountInChart({ importId }: Run): Rule {
  return {
    code: 'CNT-001',
    category,
    ...toInvoices({
      where: `line.account_id <> ''
        AND line.account_id NOT IN (SELECT account_id FROM conturi WHERE import_id = ?)`,
      parameters: [importId],
      once: ['account_id', 'invoice_no', 'invoice_date'],
      finding: ({ kind, invoice_no, invoice_date, account_id }) => ({
        title: `Cont ${account_id} lipsă din planul de conturi`,
        details:
          escaped`Factura ${words[kind].invoice} ${invoice_no}/${invoice_date}: contul ${account_id} nu ` +
          'există în secțiunea GLA (planul de conturi). Nu veți putea corela facturile cu jurnalul.',
        law: 'D.406 ANAF - Structura GeneralLedgerAccounts',
      }),
    }),
    allClear: {
      title: 'Toate conturile din facturi există în planul de conturi',
      details: 'Verificat conturile din facturile de cumpărare și vânzare',
      law: 'D.406 ANAF',
    },
  };
}

/** An invoice line and its partner are posted on different accounts. */
export const accountNotPartners: Rule = {
  code: 'CNT-002',
  category,
  ...toInvoices({
    where: "line.account_id <> '' AND line.account_id = invoice.account_id",
    once: [...nameOfInvoice, 'line_number', 'account_id'],
    finding(line) {
      const { invoice, partner, law } = words[line.kind];
      return {
        title: `Cont linie = cont ${partner}: ${line.invoice_no}`,
        details:
          escaped`Factura ${invoice} ${line.invoice_no}/${line.invoice_date} linia ${numberOf(line)}: ` +
          escaped`contul liniei (${line.account_id}) este identic cu contul ${partner}ului` +
          escaped`${optional(' (', line.partner, ')')}. Conturile trebuie să fie de natură diferită.`,
        law,
      };
    },
  }),
  allClear: {
    title: 'Conturile liniilor diferă de contul partenerului',
    details: 'Nicio linie de factură nu are contul identic cu cel al furnizorului/clientului',
  },
};

/** A purchase does not debit revenues. */
export const noRevenueDebited: Rule = {
  code: 'CNT-003',
  category,
  purchases: {
    where: `${prefixCondition('line.account_id', ['7'])} AND debit_credit_indicator = 'D' AND amount > 0`,
    once: [...nameOfInvoice, 'line_number', 'account_id', 'amount'],
    finding: (line) => ({
      title: `Cont venit pe fact. cumpărare: ${line.invoice_no}`,
      details:
        escaped`Factura cumpărare ${line.invoice_no}/${line.invoice_date} linia ${numberOf(line)}: contul ` +
        escaped`${line.account_id} este un cont de venit (cls 7) folosit pe debit cu suma ${line.amount} RON` +
        escaped`${optional(' (furnizor: ', line.partner, ')')}. ` +
        'Pe facturile de achiziție se folosesc conturi de cheltuieli (cls 6).',
      found: line.amount,
      law: words.purchase.law,
    }),
  },
  allClear: {
    title: 'Niciun cont de venit pe facturi cumpărare (debit)',
    details: 'Nicio linie de factură cumpărare nu folosește cont de venit (cls 7) pe debit',
  },
};

/** Purchases are no revenues and sales no expenses; discounts (709, 609) may be. */
export const revenueOrExpense: Rule = {
  code: 'CNT-019',
  category,
  purchases: {
    where: onAccounts('7', '709'),
    once: [...nameOfInvoice, 'account_id', 'description', 'amount'],
    finding: (line) => ({
      title: `Cont venituri pe factură achiziție: ${line.invoice_no}/${line.invoice_date}`,
      details:
        escaped`Factura de achiziție ${line.invoice_no}${optional(' (', line.partner, ')')} — linia folosește ` +
        escaped`contul de venituri ${line.account_id} (${line.description}). Pe facturile de achiziție se ` +
        'folosesc conturi de cheltuieli (cls 6) sau 709 (reduceri). Verificați dacă s-a folosit contul corect.',
      law: words.purchase.law,
    }),
  },
  sales: {
    where: onAccounts('6', '609'),
    once: [...nameOfInvoice, 'account_id', 'description', 'amount'],
    finding: (line) => ({
      title: `Cont cheltuieli pe factură vânzare: ${line.invoice_no}/${line.invoice_date}`,
      details:
        escaped`Factura de vânzare ${line.invoice_no}${optional(' (', line.partner, ')')} — linia folosește ` +
        escaped`contul de cheltuieli ${line.account_id} (${line.description}). Pe facturile de vânzare se ` +
        'folosesc conturi de venituri (cls 7) sau 609 (reduceri). Verificați dacă s-a folosit contul corect.',
      law: words.sales.law,
    }),
  },
  allClear: {
    title: 'Conturi corecte pe facturi (venituri/cheltuieli)',
    details:
      'Facturile de achiziție folosesc conturi de cheltuieli și facturile de vânzare folosesc conturi de venituri',
  },
};

function onAccounts(prefix: string, except: string): string {
  return `${prefixCondition('line.account_id', [prefix])} AND NOT ${prefixCondition('line.account_id', [except])}`;
}
