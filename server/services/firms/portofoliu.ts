/*
 * Builds the overview of a user's client companies and notes the email address for each.
 * buildPortofoliu takes each company's latest period, gathers figures, declarations, firms and
 * bank accounts for all of them at once, and joins these by position or by company code into one
 * row per client. addPlaces then completes the rows in place, asking the tax authority about
 * clients without a county and storing what it learns, so it has to run before the rows are
 * returned. saveClientEmail stands apart and writes through the same keepFirmDetails.
 */
import { cuiCanonic, digitsOfCode, firmCode } from '../../../contract/companyCodes.ts';
import type { PortfolioClient, PortfolioRoutes } from '../../../contract/portfolio.ts';
import { safeEmail } from '../../base/mail/address.ts';
import { getDatabase } from '../../config/database.ts';
import { sortedByName } from '../../utils/alphabet.ts';
import { messageOf } from '../../utils/errors.ts';
import { addTo, placeholders } from '../../utils/lists.ts';
import { round2 } from '../../utils/money.ts';
import { Refusal } from '../../utils/refusal.ts';
import { issuedInvoices } from '../analyses/periods.ts';
import {
  hasFigures,
  companiesOf,
  figuresOfPeriods,
  periodsOf,
  prefixCondition,
  type FirmPeriod,
} from '../books/index.ts';
import { isStored } from '../books/record.ts';
import { taxAuthorityOn } from './firmRegistries.ts';
import { firmsByCode, keepFirmDetails } from './firms.ts';
import { placeIn } from './managedFirms.ts';

/**
 * The client companies of a user by name, each with its latest file and declaration. Where a client's firm has no
 * county yet, the tax authority tells it, and the firm keeps it.
 */
export async function buildPortofoliu(userId: number): Promise<PortfolioRoutes['GET /portofoliu']> {
  const companies = await companiesOf(userId);
  if (companies.length === 0) return { clienti: [], surse_fara_raspuns: [] };
  // One period per company, in the order of `companies`; `figures` is read by the same index
  // below, so neither list may be filtered or sorted in between.
  const latest = companies.map(({ periods }) => periods.at(-1) ?? periods[0]);
  const figures = await figuresOfPeriods(latest, { balances: ['5311'], turnover: ['641'] });
  const [declarations, firms, banks] = [
    await latestDeclarations(userId),
    await firmsByCode(userId),
    await bankAccounts(latest),
  ];

  const clients = companies.map(({ cui, name }, index): PortfolioClient => {
    const period = latest[index] as FirmPeriod;
    const [file] = period.imports;
    const firm = firms.get(firmCode(cui));
    // The map's keys come from firmCode, so the company's code must already be in that form to be
    // found.
    const declaration = declarations.get(cui);
    // `total_invoices` holds both kinds, and purchases are what the issued ones leave: 50 in all
    // with 30 issued make 20.
    const sum = (column: 'total_journal_entries' | 'total_invoices') =>
      period.imports.reduce((total, one) => total + one[column], 0);
    // Where figures are missing, the cash balance and the question of employees become null, which
    // is not the same as zero or no.
    const { balances, turnover } = figures[index] ?? {};
    return {
      cui: file.cui ?? cui,
      client: name || firm?.denumire || `CUI ${file.cui}`,
      judet: firm?.judet || null,
      oras: firm?.oras || null,
      firma_id: firm?.id ?? null,
      ultima_luna_saft: monthOf(Number(period.lastDay.slice(5, 7)), period.lastDay.slice(0, 4)),
      import_id: file.id,
      ultima_decl: declaration ? monthOf(declaration.luna, declaration.an) : null,
      ultima_decl_tip: declaration ? (declaration.tip_d394 === 'D390' ? 'D390' : 'D394') : null,
      nr_note_contabile: sum('total_journal_entries'),
      nr_facturi_vanzare: issuedInvoices(period),
      nr_facturi_cumparare: sum('total_invoices') - issuedInvoices(period),
      nr_conturi_bancare: banks(period),
      are_salariati: turnover && hasFigures(file) ? turnover['641'].debit > turnover['641'].credit : null,
      sold_casa: balances && hasFigures(file) ? round2(balances['5311'].sfd - balances['5311'].sfc) : null,
      email_saft: file.company_email || null,
      email: firm?.email || null,
    };
  });
  const surse_fara_raspuns = await addPlaces(userId, clients);
  return { clienti: sortedByName(clients, ({ client }) => client), surse_fara_raspuns };
}

/** Notes the address to which a client's reports go; an empty one gives way to that of his files. */
export async function saveClientEmail(
  userId: number,
  written: { cui: string; email: string },
): Promise<{ cui: string; email: string | null }> {
  const cui = cuiCanonic(digitsOfCode(written.cui));
  if (cui === '' || cui.length > longestCode) throw new Refusal(400, 'CUI invalid.');
  const email = safeEmail(written.email);
  // Blank text is let through as null and clears the address; other text that yields no address is
  // refused.
  if (email === null && written.email.trim() !== '') throw new Refusal(400, 'Adresă de email invalidă.');
  const firm = (await firmsByCode(userId)).get(firmCode(cui));
  // Only a company without a firm needs a name here, and it comes from its latest file.
  const name = firm ? null : (await periodsOf(userId, cui)).at(-1)?.imports[0].company_name;
  await keepFirmDetails(userId, { id: firm?.id, cui, denumire: name }, { email });
  return { cui, email };
}

/** As many digits as the column holds. */
const longestCode = 20;

/**
 * The month of a period's last day passes through Number first, so '03' reads 3/year, just as a
 * declaration's month does.
 */
const monthOf = (month: number | string, year: number | string) => `${month}/${year}`;

interface Declaration {
  cui: string | null;
  luna: number;
  an: number;
  tip_d394: string | null;
}

async function latestDeclarations(userId: number): Promise<Map<string, Declaration>> {
  const rows = await getDatabase().all<Declaration>(
    `SELECT cui, luna, an, tip_d394 FROM d394_imports
     WHERE user_id = ? AND ${isStored} AND luna IS NOT NULL AND an IS NOT NULL ORDER BY an, luna, id`,
    [userId],
  );
  // Rows come oldest first and a later entry replaces an earlier one under the same key, so each
  // company keeps its latest declaration. Changing the ORDER BY would change which one is shown.
  return new Map(rows.map((row) => [firmCode(row.cui), row]));
}

/** How many a period's chart has: its analytic accounts, or the synthetic ones where there are no others. */
async function bankAccounts(periods: FirmPeriod[]): Promise<(period: FirmPeriod) => number> {
  // One query serves all periods; the function returned only picks from its result.
  const ids = periods.flatMap(({ imports }) => imports.map(({ id }) => id));
  const accounts = new Map<number, string[]>();
  const rows = await getDatabase().all<{ import_id: number; account_id: string }>(
    `SELECT import_id, account_id FROM conturi
     WHERE import_id IN (${placeholders(ids)}) AND ${prefixCondition('account_id', synthetic)}`,
    ids,
  );
  for (const { import_id, account_id } of rows) addTo(accounts, import_id, account_id);
  return ({ imports }) => {
    // A set, because an account may stand in several imports of one period.
    const own = new Set(imports.flatMap(({ id }) => accounts.get(id) ?? []));
    const analytic = [...own].filter((account) => !synthetic.includes(account));
    // 5121 with 5121.01 and 5121.02 counts as 2, the synthetic account being merely their sum;
    // 5121 and 5124 alone also count as 2.
    return analytic.length || own.size;
  };
}

const synthetic = ['5121', '5124'];

/** Fills in what is missing; answers who was silent. */
async function addPlaces(userId: number, clients: PortfolioClient[]): Promise<string[]> {
  const without = clients.filter(({ judet }) => !judet);
  const { entryOf, silent } = await taxAuthorityOn(without.map(({ cui }) => cui));
  // A failed write ends the loop but not the answer: the error is logged, and clients already
  // filled in keep their county, including the one whose write failed.
  try {
    for (const client of without) {
      const { judet, oras } = placeOf(entryOf(client.cui)?.date_generale?.adresa ?? '');
      // Without a county nothing is stored, not even a town.
      if (!judet) continue;
      Object.assign(client, { judet, oras });
      const firm = { id: client.firma_id, cui: cuiCanonic(client.cui), denumire: client.client };
      await keepFirmDetails(userId, firm, { judet, oras });
    }
  } catch (error) {
    console.error('[Portofoliu ANAF judet]', messageOf(error));
  }
  return silent;
}

/** An address in the capital names its sector, and no county. */
function placeOf(address: string): Pick<PortfolioClient, 'judet' | 'oras'> {
  // A named county wins, so a street called București in another county changes nothing.
  // "BUCUREȘTI, SECTOR 3" names none and gives București with Sector 3. Whatever stays empty
  // becomes null.
  const { judet, oras } = placeIn(address);
  const sector = /SECTOR(?:UL)?\s*(\d)/i.exec(address)?.[1];
  return {
    judet: (judet ?? (/BUCURE[SŞȘ]TI/i.test(address) ? 'București' : '')).slice(0, 100) || null,
    oras: (sector ? `Sector ${sector}` : (oras ?? '')).slice(0, 100) || null,
  };
}
