/*
 * Turns a firm's books into the figures that are answered about its VAT and its standing. The VAT
 * answer takes turnovers and balances from the period, removes VAT owed to other states, and
 * breaks sales and purchases down by tax code across all imports of the period. The standing
 * answer joins the period's result with cash, the largest debts on both sides and, if it can be
 * told, the result of the year so far. Amounts stay plain numbers while they are added up and pass
 * through num on their way out.
 */
import { lackOf } from '../../../../contract/fileContents.ts';
import { foreignVatCodes, taxCodes } from '../../../data/taxCodes.ts';
import { round2, sumOf } from '../../../utils/money.ts';
import { netDebit } from '../../analyses/periods.ts';
import {
  figuresOfPeriod,
  figuresOfPeriods,
  openBooks,
  yearToDate,
  type Books,
  type FirmPeriod,
  type InvoiceKind,
} from '../../books/index.ts';
import { resultOfYear } from '../../firms/sintezaFirme.ts';
import { lackingMonths } from './imports.ts';
import { owedByPartners } from './ledger.ts';
import { num, omittedOf } from './values.ts';

/** What is answered about a period's VAT and about how the firm stands, to AI clients and in the assistant's page. */

export async function vatOf(period: FirmPeriod) {
  const { vat, balances, turnover } = await figuresOfPeriod(period, {
    balances: ['4423', '4424'],
    turnover: ['4428'],
  });
  const abroad = await foreignVatOf(period);
  // Foreign VAT is taken off both sides before the estimate. Collected 1900 with 400 of it
  // foreign, against deductible 1000 with none, leaves 1500 - 1000 = 500 to pay.
  const [collected, deductible] = [vat.collected - abroad.collected, vat.deductible - abroad.deductible];
  // Rounded before its sign is tested, so a remainder below half a cent counts as zero and is
  // shown as 0 to pay, not as something to recover.
  const due = round2(collected - deductible);
  // Each balance is taken in the direction its label names: 4423 as credit less debit, 4424 as
  // debit less credit. If the first import lacks its documents, that notice replaces the breakdown
  // and the tax codes are not read.
  return {
    rulaje: {
      tva_colectat_4427: num(collected),
      tva_deductibil_4426: num(deductible),
      tva_neexigibil_4428: num(turnover['4428'].credit - turnover['4428'].debit),
    },
    estimare: due >= 0 ? { tva_de_plata: num(due) } : { tva_de_recuperat: num(-due) },
    solduri_finale: {
      tva_de_plata_4423: num(balances['4423'].sfc - balances['4423'].sfd),
      tva_de_recuperat_4424: num(balances['4424'].sfd - balances['4424'].sfc),
    },
    pe_coduri_taxa: lackOf(period.imports[0], 'documents') ?? {
      ...(await byTaxCode(period, 'sales', 'vanzari')),
      ...(await byTaxCode(period, 'purchase', 'achizitii')),
    },
    nota: 'Estimarea din rulaje poate diferi de soldul 4423/4424 (regularizări, solduri reportate, TVA la încasare, TVA datorată altor state). Codurile de taxă sunt din nomenclatorul SAF-T (ex. 310309 = livrări taxabile cu cota 19%).',
  };
}

/** What a web shop owes to other states, where it stands on the accounts of the Romanian VAT. */
async function foreignVatOf({ imports }: FirmPeriod) {
  const parts = await Promise.all(imports.map(({ id }) => openBooks(id).foreignVat()));
  return { collected: sumOf(parts, 'collected'), deductible: sumOf(parts, 'deductible') };
}

/**
 * The name becomes part of the keys, because the caller spreads the sales and the purchases into
 * one object.
 */
async function byTaxCode({ imports }: FirmPeriod, kind: InvoiceKind, name: 'vanzari' | 'achizitii') {
  const sums = new Map<string, { base: number; vat: number }>();
  for (const { id } of imports) await addTaxCodes(sums, openBooks(id), kind);
  // Codes with equal VAT, such as those with none, are ranked by their base.
  const largest = [...sums].sort(([, a], [, b]) => b.vat - a.vat || b.base - a.base);
  return {
    [name]: largest.slice(0, 10).map(([code, { base, vat }]) => ({
      cod: code,
      denumire: taxCodes.get(code)?.name ?? null,
      baza: num(base),
      tva: num(vat),
    })),
    ...omittedOf(`${name}_omise`, largest.length - 10),
  };
}

async function addTaxCodes(
  sums: Map<string, { base: number; vat: number }>,
  books: Books,
  kind: InvoiceKind,
) {
  const invoices = books[kind === 'sales' ? 'sales' : 'purchases'];
  // Foreign codes keep their base but count no VAT, in line with the figures above: a base of 1000
  // with VAT of 200 under such a code adds 1000 and 0.
  for await (const rows of invoices.slices<{ code: string; base: number; vat: number }>({
    select: `line.tax_code AS code, SUM(line.base) AS base,
      SUM(CASE WHEN line.tax_code IN ('${foreignVatCodes.join("', '")}') THEN 0 ELSE line.vat END) AS vat`,
    where: "line.tax_code <> ''",
    groupBy: 'line.tax_code',
  })) {
    // Adds to what is there, since the same code may come again from another import of the period.
    for (const { code, base, vat } of rows) {
      const sum = sums.get(code) ?? { base: 0, vat: 0 };
      sums.set(code, { base: sum.base + base, vat: sum.vat + vat });
    }
  }
}

export async function standingOf(period: FirmPeriod) {
  // The net debit of 519 is negative while money is owed, so subtracting it adds the loan back:
  // 700 on 51 with 300 owed on 519 and 50 on 53 gives 700 + 300 + 50 = 1050.
  const { revenue, expenses, result, balances } = await figuresOfPeriod(period, {
    balances: ['51', '519', '53'],
  });
  // Keeps the first three in the order that owedByPartners returns; nothing is sorted here.
  const top = async (tip: 'clienti' | 'furnizori') =>
    (await owedByPartners(period, tip))
      .slice(0, 3)
      .map(({ name, balance }) => ({ nume: name, sold: num(balance) }));
  return {
    rulaje: { venituri: num(revenue), cheltuieli: num(expenses), profit: num(result) },
    ...(await yearOf(period)),
    // Without what the banks have lent (519).
    trezorerie_sold_final: num(
      netDebit(balances['51']) - netDebit(balances['519']) + netDebit(balances['53']),
    ),
    top_creante_clienti: await top('clienti'),
    top_datorii_furnizori: await top('furnizori'),
  };
}

/** From January on; a loss stands below zero. */
async function yearOf({ imports, lastDay }: FirmPeriod) {
  const periods = await yearToDate(imports[0]);
  const year = await resultOfYear(periods);
  // Without a result for the year the whole block is left out of the answer, rather than shown
  // with zeros.
  if (!year) return {};
  const { luni_lipsa: missing, profit_pierdere: profit } = year;
  // Turnover is the credit of 70 less its debit, summed over the periods at hand. The profit comes
  // from resultOfYear instead, so with months missing it need not equal revenue less expenses.
  const figures = await figuresOfPeriods(periods, { turnover: ['70'] });
  const sold = figures.map(({ turnover }) => turnover['70']);
  return {
    rezultat_an: {
      an: Number(lastDay.slice(0, 4)),
      pana_la: lastDay.slice(0, 7),
      cifra_de_afaceri: num(sumOf(sold, 'credit') - sumOf(sold, 'debit')),
      venituri: num(sumOf(figures, 'revenue')),
      cheltuieli: num(sumOf(figures, 'expenses')),
      ...(missing.length > 0 && { luni_cuprinse: periods.flatMap(({ months }) => months) }),
      profit: num(profit),
      ...lackingMonths(missing),
      ...(missing.length > 0 && {
        nota: 'Fiindcă lipsesc luni, cifra de afaceri, veniturile și cheltuielile sunt doar ale lunilor din luni_cuprinse, iar profitul este soldul contului 121, în care poate sta și rezultatul anului trecut.',
      }),
    },
  };
}
