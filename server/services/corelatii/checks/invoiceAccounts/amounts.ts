/*
 * Checks whether sums in lei agree with what they are computed from: the currency amount and rate,
 * or the quantity and price. SQL conditions select the lines that are off by about ten lei or
 * more, and the invoice rules then word a finding for each. `lineValue` judges again in
 * TypeScript, because its tolerance depends on how the price is written. `debitRate` works
 * differently: its finding only adds up lines by account and currency, and its summary turns the
 * sums into notices, so it has to come after the last journal line.
 */
import { toInvoices, type InvoiceLine, type JournalLine, type LineRule } from '../lineRules.ts';
import {
  counted,
  exceeds,
  exceedsCondition,
  figure,
  markup,
  optional,
  prefixCondition,
  rulesOf,
  text,
  type Notice,
  type Run,
} from '../shared.ts';
import { atRate, fittingTogether, hasRate, rounding } from './exchangeDifferences.ts';
import { entryOf, invoiceOf, nameOfInvoice, numberOf, sections } from './naming.ts';

export const invoiceAmountRules = rulesOf({
  'CNT-004': {
    finds: 'Facturi în valută al căror curs nu corespunde sumei în lei.',
    needs: 'documents',
    category: 'Conturi eronate',
    law: sections.purchase,
    allClear: { title: 'Sume în lei conform cursului pe facturi cumpărare' },
    tips: [
      'Comparați cu factura cursul, suma în valută și suma în lei și corectați-o în program pe cea greșită.',
    ],
  },
  'CNT-005': {
    finds: 'Facturi în lei cu un curs valutar diferit de 1.',
    needs: 'documents',
    category: 'Conturi eronate',
    law: sections.purchase,
    allClear: { title: 'Fără curs valutar pe facturi cumpărare RON' },
    tips: [
      'Ștergeți cursul de pe factură. Dacă ea este de fapt în valută, corectați moneda și suma în valută.',
    ],
  },
  'CNT-006': {
    finds: 'Linii de factură la care cantitatea înmulțită cu prețul nu dă valoarea.',
    needs: 'documents',
    category: 'Conturi eronate',
    laws: sections,
    allClear: { title: 'Valoare = cantitate × preț pe facturi' },
    tips: [
      'Comparați linia cu factura: prețul poate fi cu TVA, sau o reducere poate fi scăzută numai din valoare. Corectați linia și exportați din nou fișierul.',
    ],
  },
  'CNT-013': {
    finds: 'Linii din jurnal în valută a căror valoare în lei nu corespunde cursului.',
    category: 'Conturi eronate',
    law: sections.journal,
    allClear: { title: 'Sume în lei conform cursului pe debit în jurnal' },
    tips: [
      'Verificați cursul și suma în valută ale notei. Diferența dintre cursul facturii și cel al plății se înregistrează pe <code>665</code> sau <code>765</code>.',
    ],
  },
});

/** What lei come to by their rate, in the database. */
const sqlAtRate = (lei: string) => `SIGN(${lei}) * ABS(currency_amount) * exchange_rate`;

/** The lei of a purchase in foreign currency follow from its rate. */
export const purchaseRate: LineRule = {
  rule: invoiceAmountRules['CNT-004'],
  purchases: {
    where: `${hasRate} AND ${exceedsCondition(`amount - ${sqlAtRate('amount')}`, rounding)}`,
    once: [...nameOfInvoice, 'line_number', 'amount', 'currency_code', 'currency_amount', 'exchange_rate'],
    finding(line) {
      const { amount, currency_code, currency_amount, exchange_rate } = line;
      // `atRate` has to agree with the SQL of `sqlAtRate`, or the difference told is not the one
      // the line was selected for. There the product takes the sign of the lei, so -500 lei fit
      // 100 EUR at 5 whichever sign the currency amount has. With 520 lei for 100 EUR at 5 the
      // difference is 20.
      const difference = Math.abs(amount - atRate(amount, line));
      return {
        title: text`Curs valutar eronat: ${invoiceOf(line)} linia ${numberOf(line)}`,
        details:
          markup`Suma în lei ${amount} diferită de SumaValută × curs (${currency_amount} ${currency_code} × ` +
          markup`${figure(exchange_rate)}). Diferență: ${difference} RON.` +
          markup`${optional(' Furnizor: ', line.partner, '.')}`,
        found: difference,
      };
    },
  },
  allClear: {
    details:
      'Liniile de factură cumpărare în valută cu curs declarat au suma în lei corectă (diferențele sub 10 lei ' +
      'sunt considerate rotunjiri; cursul lipsă este opțional și nu se semnalează).',
  },
};

/** A purchase in lei has no exchange rate. */
export const noRateForLei: LineRule = {
  rule: invoiceAmountRules['CNT-005'],
  purchases: {
    where: "UPPER(currency_code) IN ('', 'RON') AND exchange_rate NOT IN (0, 1)",
    once: [...nameOfInvoice, 'line_number', 'exchange_rate', 'currency_code'],
    // A rate of 0 passes like 1, and an empty currency counts as lei. The value found is the rate
    // itself, not a difference in lei.
    finding: (line) => ({
      title: text`Curs eronat RON: ${invoiceOf(line)} linia ${numberOf(line)}`,
      details:
        markup`Moneda = RON dar curs de schimb valutar ${figure(line.exchange_rate)} diferit de 1 sau 0.` +
        markup`${optional(' Furnizor: ', line.partner, '.')} Cursul de schimb pentru RON trebuie să fie 1 sau 0.`,
      found: line.exchange_rate,
    }),
  },
  allClear: { details: 'Toate liniile de factură cumpărare în RON au cursul valutar 0 sau 1' },
};

/**
 * The value of an invoice line is its quantity times its unit price. What is taken back has a quantity below zero in some
 * files, and programs that keep no quantities or prices write 0.
 */
export const lineValue: LineRule = {
  rule: invoiceAmountRules['CNT-006'],
  ...toInvoices({
    where: `amount > 0 AND quantity <> 0 AND unit_price <> 0
      AND ABS(amount - ABS(quantity * unit_price)) >= ${rounding}`,
    once: [
      ...nameOfInvoice,
      'line_number',
      'amount',
      'quantity',
      'unit_price',
      'currency_code',
      'currency_amount',
    ],
    // Returns null for a selected line that its own tolerance excuses. The query compares with the
    // fixed 10 lei, the least the tolerance can be, so it loses no line that would be reported
    // here. For example 5705 × 8.61 = 49120.05; an amount of 49170 is off by 49.95 and gets
    // selected, but the tolerance is 57.055.
    finding(line) {
      const { amount } = line;
      const [quantity, unit_price] = [Math.abs(line.quantity), Math.abs(line.unit_price)];
      const product = quantity * unit_price;
      const difference = Math.abs(amount - product);
      const tolerance = tolerantaLinie(quantity, unit_price);
      // Either of two tests clears a line, the second only in foreign currency. Take 100 pieces at
      // 2 EUR with 1000 lei and 200 EUR: the product 200 is off by 800 from the lei, but equals
      // the currency amount, so the price was in EUR.
      if (!exceeds(difference, tolerance)) return null;
      // Some programs write the price in the invoice's currency, others in lei.
      if (isForeign(line) && !exceeds(Math.abs(line.currency_amount) - product, tolerance)) return null;
      const partnerIs = line.kind === 'purchase' ? ' Furnizor: ' : ' Client: ';
      return {
        title: text`Valoare eronată: ${invoiceOf(line)} linia ${numberOf(line)}`,
        details:
          markup`Valoarea fără TVA (${amount}) diferită de Cantitate × Preț unitar (${figure(quantity)} × ` +
          markup`${figure(unit_price)} = ${product}). Diferență: ${difference} ` +
          markup`RON (toleranța de rotunjire: ${tolerance} RON).` +
          markup`${optional(partnerIs, line.partner, '.')}`,
        found: difference,
      };
    },
  }),
  allClear: {
    details:
      'Liniile de factură (cumpărare și vânzare) cu valoare peste 0, cantitate și preț au valoarea consistentă cu ' +
      'cantitate × preț unitar, în limita toleranței de rotunjire (max(10 RON, cantitate × pasul ultimei zecimale a prețului)).',
  },
};

/**
 * An empty code means lei and the case of the letters does not count, as in the condition of
 * `noRateForLei`.
 */
function isForeign({ currency_code }: InvoiceLine): boolean {
  return !['', 'RON'].includes(currency_code.toUpperCase());
}

/** A price is rounded to its last decimal: the error grows with the quantity. */
export function tolerantaLinie(quantity: number, price: number): number {
  // For 5705 pieces at 8.61 this is 5705 × 0.01 + 0.005 = 57.055; for 3 pieces at 9 it is 3.005,
  // so the floor of 10 holds. With two decimals the quantity starts to matter at about 1000
  // pieces, which give 10.005. The sign of the quantity is dropped, or returned goods would always
  // get the floor.
  return Math.max(rounding, Math.abs(quantity) * pasPret(price) + 0.005);
}

/** The step of a price's last decimal, at most the fourth: 0.01 for 8.61, 1 for 9. */
export function pasPret(price: number): number {
  // The number's shortest form counts, not the file's: a price given as 8.60 is read as 8.6 and
  // has a step of 0.1, which makes the tolerance wider.
  const written = String(price);
  // Very small and very large numbers are written with an exponent, like 1e-7 or 1e+21, where the
  // digits after the point do not tell the decimals.
  if (written.includes('e')) return 0.01;
  const decimals = written.split('.')[1]?.length ?? 0;
  // Three decimals as in 8.615 give 0.001; the five of 0.12345 are cut to four and give 0.0001.
  return 1 / 10 ** Math.min(decimals, 4);
}

/**
 * The lei of a debit in foreign currency follow from its rate. A program that declares another rate than
 * it computes with does so on every line, so lines are summed by account and currency.
 */
export function debitRate(run: Run): LineRule {
  // Filled by `finding` and read by `summary`. It belongs to one call of `debitRate`, so each run
  // needs a rule of its own, or sums of one import would go into the next.
  const sums = new Map<string, WrongDebits>();
  // Used for the difference and for the margin of a tenth on the accounts in `changedIntoLei`.
  // There a debit of 5300 lei for 1000 EUR at 5 is excused, as 300 is within 500; on another
  // account it is selected.
  const leiAtRate = sqlAtRate('debit_amount');
  return {
    rule: invoiceAmountRules['CNT-013'],
    journal: {
      where: `${hasRate} AND debit_amount <> 0 AND NOT ${prefixCondition('account_id', ['442'])}
        AND ${exceedsCondition(`debit_amount - ${leiAtRate}`, rounding)}
        AND NOT (${prefixCondition('account_id', changedIntoLei)}
          AND ABS(debit_amount - ${leiAtRate}) <= ABS(${leiAtRate}) / 10)`,
      explained: fittingTogether(run),
      finding(line) {
        const difference = line.debit_amount - atRate(line.debit_amount, line);
        // Written as JSON the pair keeps its boundary, so no two different pairs of account and
        // currency share a key.
        const key = JSON.stringify([line.account_id, line.currency_code]);
        const sum = sums.get(key) ?? { example: line, count: 0, total: 0 };
        // The first line stays the example, as the later ones only change the count and the total.
        // Differences of 30 and -12 lei make a count of 2 and a total of 18.
        sums.set(key, { ...sum, count: sum.count + 1, total: sum.total + difference });
        // No line is reported by itself; the notice comes from `summary`.
        return null;
      },
    },
    // Reads the map only when iterated, so it must be consumed after all journal lines went
    // through `finding`. Notices come in the order in which each account and currency first turned
    // up, and none come if nothing was added.
    *summary() {
      for (const sum of sums.values()) yield wrongDebits(sum);
    },
    allClear: {
      details:
        'Liniile de jurnal cu debit în valută și curs declarat, în afara conturilor de TVA (442), au valoarea în lei ' +
        'dată de curs, singure sau cu diferența de curs din aceeași notă (diferențele sub 10 lei sunt considerate rotunjiri; pe 5121, 5125 și 5311, unde valuta devine lei, cursul poate diferi cu până la 10%; cursul lipsă este opțional și nu se semnalează).',
    },
  };
}

/** Foreign currency that comes in here has become lei, and who changes money has a rate of his own. */
const changedIntoLei = ['5121', '5125', '5311'];

interface WrongDebits {
  /** The first line. */
  example: JournalLine;
  count: number;
  /** The differences in lei with their signs. */
  total: number;
}

/**
 * Words one notice for all wrong debits of an account in a currency. It leads to the account and
 * not to an entry, because the lines behind it may be spread over many entries.
 */
function wrongDebits({ example, count, total }: WrongDebits): Notice {
  const { account_id, currency_code, currency_amount, exchange_rate, debit_amount } = example;
  // The rate that the lei would need: 5200 lei for 1000 EUR imply 5.2, shown beside a declared 5.
  // A currency amount of 0 gives 0 instead of a division by zero.
  const implied = currency_amount === 0 ? 0 : Math.abs(debit_amount / currency_amount);
  return {
    title: text`Valoare lei eronată debit: cont ${account_id}, ${currency_code} — ${counted(count, 'linie', 'linii')}`,
    details:
      markup`${counted(count, 'linie de jurnal are', 'linii de jurnal au')} valoarea în lei diferită de valută × cursul declarat pe linie (cont ` +
      markup`${account_id}, ${currency_code}; diferență cumulată ${total} RON). ` +
      markup`Exemplu: ${entryOf(example)} — ${currency_amount} ${currency_code} × curs declarat ` +
      markup`${figure(exchange_rate)} ≠ ${debit_amount} lei (curs implicit din lei: ${figure(implied)}). ` +
      'Când tiparul se repetă pe multe linii, de regulă programul de contabilitate calculează leii la cursul ' +
      'documentului dar declară în SAF-T alt curs (ex. al plății sau al reevaluării) — verificați convenția ' +
      'de export a cursului, nu fiecare linie în parte.',
    found: total,
    subject: { kind: 'account', code: account_id },
  };
}
