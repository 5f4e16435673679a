/*
 * Gathers what one import says of its suppliers or customers, by partner code. Texts and balances
 * come from the partners' own table, turnover from the journal lines, and `codeOf` names the
 * column for both. The three readers take rows slice by slice, so a partner who turns up again in
 * a later slice is merged with what is known instead of replacing it.
 */
import { startsWithAny } from './accountCodes.ts';
import { addBalances, addTurnover, type Balances, type Turnover } from './figures.ts';
import { slices } from './slices.ts';

export type PartnerKind = 'suppliers' | 'customers';

/** The column of a partner's code, in his own table and in the journal. */
const codeOf = { suppliers: 'supplier_id', customers: 'customer_id' } as const;

/** Accounts on which the balance is usually owed to the partner: it stands on the credit side. */
const owedOn = { suppliers: ['401', '403', '404', '405', '408', '419'], customers: ['419'] };

/**
 * The prefixes differ by kind: 419 counts as owed for both, 401 for suppliers alone, so customers
 * with 401 give false.
 */
export function isOwed(kind: PartnerKind, accountId: string): boolean {
  return startsWithAny(accountId, owedOn[kind]);
}

export interface PartnerBalances extends Balances {
  partner_id: string;
  /** "" where the file names none. */
  account_id: string;
}

export async function partnerTexts(
  importId: number,
  kind: PartnerKind,
  column: 'name' | 'registration_number' | 'tax_registration_number' | 'address_country' | 'address_region',
): Promise<Map<string, string>> {
  const texts = new Map<string, string>();
  for await (const rows of slices<{ partner_id: string; text: string }>(importId, {
    select: `${codeOf[kind]} AS partner_id, ${column} AS text`,
    from: kind,
    where: `${column} <> ''`,
  })) {
    // The first text found for a partner stays. The query leaves out empty ones, so a row without
    // a text cannot take its place.
    for (const { partner_id, text } of rows) if (!texts.has(partner_id)) texts.set(partner_id, text);
  }
  return texts;
}

export async function partnerBalances(importId: number, kind: PartnerKind) {
  const partners = new Map<string, PartnerBalances>();
  for await (const rows of slices<PartnerBalances>(importId, {
    select: `${codeOf[kind]} AS partner_id, COALESCE(account_id, '') AS account_id,
      opening_debit_balance AS sid, opening_credit_balance AS sic,
      closing_debit_balance AS sfd, closing_credit_balance AS sfc`,
    from: kind,
  })) {
    for (const row of rows) {
      // The zero character keeps the two parts apart: without it, partner 1 on account 2401 and
      // partner 12 on account 401 would share the key 12401.
      const key = `${row.partner_id}\0${row.account_id}`;
      const known = partners.get(key);
      if (known) addBalances(known, row);
      else partners.set(key, row);
    }
  }
  return partners;
}

export async function partnerTurnovers(importId: number, kind: PartnerKind) {
  const code = codeOf[kind];
  const partners = new Map<string, Map<string, Turnover>>();
  for await (const sums of slices<Turnover & { partner_id: string; account_id: string }>(importId, {
    select: `${code} AS partner_id, account_id, SUM(debit_amount) AS debit, SUM(credit_amount) AS credit`,
    from: 'transaction_lines',
    where: `${code} <> '' AND ${code} <> '0'`,
    groupBy: `${code}, account_id`,
  })) {
    for (const { partner_id, account_id, debit, credit } of sums) {
      let accounts = partners.get(partner_id);
      if (!accounts) partners.set(partner_id, (accounts = new Map()));
      const known = accounts.get(account_id);
      // Sums of an account that comes in two slices are added: debits of 100 and 50 make 150.
      if (known) addTurnover(known, { debit, credit });
      else accounts.set(account_id, { debit, credit });
    }
  }
  return partners;
}
