/*
 * Finds the trading partners in a user's imported audit files and D394 declarations and puts the
 * fitting ones on the watchlist. partnersOfFiles merges the sources into one entry per company
 * code with its largest amount; addPartnersOfFiles drops those already watched or below the
 * threshold and sorts the rest. Standings are then asked slice by slice while partners are chosen,
 * and the chosen ones are added only afterwards, in reverse. The nested steps choose and addChosen
 * share the counters and the chosen list, from which the closing message is built. The settings
 * that steer this are kept in one row per user.
 */
import { counted } from '../../../contract/counts.ts';
import { extractCui, isValidRoCui } from '../../../contract/companyCodes.ts';
import {
  digestFrequencies,
  usualAutoWatch,
  type AutoWatchResult,
  type AutoWatchSettings,
  type TaxFlags,
} from '../../../contract/monitoring.ts';
import { asLongRun } from '../../base/outside/outsideService.ts';
import { getDatabase, type Row } from '../../config/database.ts';
import { messageOf } from '../../utils/errors.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { placeholders, slicesOf } from '../../utils/lists.ts';
import { inTurns, sortedInTurns } from '../../utils/longLists.ts';
import { leadingNumber } from '../../utils/numbers.ts';
import { Refusal } from '../../utils/refusal.ts';
import { withShownTexts } from '../../utils/shownTexts.ts';
import { companiesOf, invoiceTables, openBooks } from '../books/index.ts';
import { slices } from '../books/slices.ts';
import { registerOfNew } from './registerState.ts';
import { standingsOf } from './standing.ts';
import { addPartner, columnsOfNew, watchedCodes } from './watchlist.ts';

/* Partners of a user's own files that come onto the watchlist without being named one by one. */

export async function autoWatchSettings(userId: number): Promise<AutoWatchSettings> {
  const stored = await getDatabase().get<Row>('SELECT * FROM monitorizare_auto_settings WHERE user_id = ?', [
    userId,
  ]);
  return stored ? settingsFrom(stored) : usualAutoWatch;
}

export async function saveAutoWatchSettings(userId: number, settings: AutoWatchSettings): Promise<void> {
  // Keys and values of this object are read separately but in the same order, so columns and
  // parameters match. The keys go into the SQL as column names: the settings may hold nothing but
  // columns of the table, as an object from settingsFrom does.
  const row = { user_id: userId, ...settings };
  const columns = Object.keys(row);
  const isMysql = getDatabase()._type === 'mysql';
  // Built from the settings alone, without user_id, which is the key that the conflict is found
  // by. MySQL and the other database name the row that was refused differently.
  const changes = Object.keys(settings).map(
    (column) => `${column} = ${isMysql ? `VALUES(${column})` : `excluded.${column}`}`,
  );
  await getDatabase().run(
    `INSERT INTO monitorizare_auto_settings (${columns.join(', ')}) VALUES (${placeholders(columns)})
     ${isMysql ? 'ON DUPLICATE KEY UPDATE' : 'ON CONFLICT (user_id) DO UPDATE SET'} ${changes.join(', ')}`,
    Object.values(row).map((value) => (typeof value === 'boolean' ? Number(value) : value)),
  );
}

/** From a request or from the stored row; whatever is missing counts as off. */
export function settingsFrom(fields: Record<string, unknown>): AutoWatchSettings {
  // A threshold may come as text or as a number; one that is no finite number becomes 0, which
  // means that the conditions decide instead of the amount. An unknown digest frequency becomes
  // weekly.
  const { threshold_amount: threshold, email_digest } = fields;
  return {
    source_saft: Boolean(fields.source_saft),
    source_d394: Boolean(fields.source_d394),
    threshold_amount: typeof threshold === 'string' ? leadingNumber(threshold) : finite(threshold),
    track_inactive: Boolean(fields.track_inactive),
    track_no_tva: Boolean(fields.track_no_tva),
    track_tva_incasare: Boolean(fields.track_tva_incasare),
    track_high_risk: Boolean(fields.track_high_risk),
    email_digest: digestFrequencies.find((frequency) => frequency === email_digest) ?? 'weekly',
  };
}

/** How many partners an account can have watched without naming them. */
const mostWatched = 10_000;

/** Partners above the threshold are watched, the largest first; without one, those that meet a condition or that nobody knows. */
export async function addPartnersOfFiles(
  userId: number,
  wanted: AutoWatchSettings,
): Promise<AutoWatchResult> {
  const { threshold_amount: threshold } = wanted;
  const found = await partnersOfFiles(userId, wanted);
  // Codes are compared as numbers here and in the maps below, so that one written with a leading
  // zero is the same company as one without.
  const watched = await watchedCodes(userId);
  const scanned = found.length;
  // Amounts are never negative, so a threshold of 0 lets everybody through here and leaves the
  // choice to meets. The order matters when the list fills up: the largest partners get the
  // remaining places.
  const partners = await sortedInTurns(
    found.filter(({ cui, amount }) => !watched.has(Number(cui)) && amount >= threshold),
    (one, other) => other.amount - one.amount,
  );
  if (partners.length === 0) {
    if (scanned === 0) return { added: 0, scanned, message: 'Nu am găsit parteneri în sursele alese.' };
    const known = scanned === 1 ? 'este deja monitorizat' : 'toți sunt deja monitorizați';
    const message = `Am scanat ${counted(scanned, 'partener', 'parteneri')}, dar ${known} sau sub pragul de ${threshold} RON.`;
    return { added: 0, scanned, message };
  }

  // Changed by choose and addChosen while they run. "judged" counts the partners that were reached
  // before the list was full, whether they were then chosen or left out.
  const counts = { added: 0, addedWithAlerts: 0, withAlerts: 0, leftOut: 0, unanswered: 0, judged: 0 };
  const chosen: { partner: Parameters<typeof addPartner>[0]; hasAlert: boolean }[] = [];
  // Chosen partners take their place before they are added. With 9,990 watched and 25 candidates
  // that all fit, the tenth fills the list: judged stays at 10 and the message tells of 15 that
  // found no room.
  const isFull = () => watched.size + chosen.length >= mostWatched;
  await asLongRun(async () => {
    // Once the list is full, no standings are asked for the remaining slices.
    for (const slice of slicesOf(partners, 1000)) if (!isFull()) await choose(slice);
    await addChosen();
  });

  // Taken out only after the long run has ended: these are copies of the numbers, which would all
  // be 0 before it.
  const { added, addedWithAlerts, withAlerts, leftOut, unanswered, judged } = counts;
  const alerts = addedWithAlerts > 0 ? ` (${addedWithAlerts} cu alerte fiscale)` : '';
  const others = leftOut > 0 ? ` ${leftOut} nu ${leftOut === 1 ? 'a' : 'au'} corespuns criteriilor.` : '';
  const silence =
    unanswered > 0
      ? ` ANAF nu a răspuns pentru ${unanswered}: statusul ${unanswered === 1 ? 'lui' : 'lor'} nu se știe încă.`
      : '';
  const smaller = partners.length - judged;
  const rest =
    smaller > 0
      ? ` Nu ${smaller === 1 ? 'a' : 'au'} mai încăput ${counted(smaller, 'partener', 'parteneri')}: lista are loc pentru ${counted(mostWatched, 'partener', 'parteneri')}, cei mai mari.`
      : '';
  const message = `Am scanat ${counted(scanned, 'partener', 'parteneri')} din importuri. ${counted(added, 'partener nou adăugat', 'parteneri noi adăugați')} la monitorizare${alerts}.${others}${silence}${rest}`;
  return { added, scanned, withAlerts, message };

  async function choose(those: FilePartner[]): Promise<void> {
    const { entryOf, checkOf } = await standingsOf(
      those.map(({ cui }) => cui),
      'AutoAdd ANAF batch',
    );
    for (const { cui, name, source, amount } of those) {
      // Must come before the count, or partners without a place would not be told as left over.
      if (isFull()) return;
      counts.judged += 1;
      const entry = entryOf({ cui });
      const flags = columnsOfNew(entry, name);
      // A partner without an answer is still chosen, since the condition below asks for an entry;
      // the message tells how many there are.
      if (entry === undefined) counts.unanswered += 1;
      const hasAlert = flags.status_activ === 0 || flags.status_inactiv === 1 || flags.cif_inexistent === 1;
      // Counted before the conditions are looked at, so withAlerts can include partners that are
      // then left out; addedWithAlerts counts only those added.
      if (hasAlert) counts.withAlerts += 1;
      // With a threshold above 0 the amount alone decides and the tracked conditions are not
      // consulted.
      if (entry && threshold <= 0 && !meets(flags, wanted)) {
        counts.leftOut += 1;
        continue;
      }
      const nota = `[Auto] ${source} — ${lei.format(amount)} RON`;
      chosen.push({ partner: { user_id: userId, cui, nota, ...flags, ...checkOf(cui) }, hasAlert });
    }
  }

  /** The largest last: the watchlist begins with the newest. */
  async function addChosen(): Promise<void> {
    const register = registerOfNew();
    // Reverses the list in place, which is fine only because nothing reads its order afterwards.
    for (const { partner, hasAlert } of chosen.reverse()) {
      // Caught for each partner, so that one failure does not keep the others from being added; it
      // is logged and missing from the count.
      try {
        const added = await addPartner(partner, register);
        await turnOfEventLoop();
        if (added === null) continue;
        counts.added += 1;
        if (hasAlert) counts.addedWithAlerts += 1;
      } catch (error) {
        console.error('[AutoAdd]', partner.cui, messageOf(error));
      }
    }
  }
}

/**
 * The first three conditions need an exact value, so an unknown status does not meet them. High
 * risk is met by whatever is not 1, an unknown status included.
 */
function meets(flags: TaxFlags, wanted: AutoWatchSettings): boolean {
  return (
    (wanted.track_inactive && flags.status_inactiv === 1) ||
    (wanted.track_no_tva && flags.status_tva === 0) ||
    (wanted.track_tva_incasare && flags.status_tva_incasare === 1) ||
    (wanted.track_high_risk && flags.status_activ !== 1)
  );
}

interface FilePartner {
  cui: string;
  name: string | null;
  source: string;
  amount: number;
}

/** Each company once, with the largest amount that any source knows of it. */
async function partnersOfFiles(
  userId: number,
  { source_saft, source_d394 }: Pick<AutoWatchSettings, 'source_saft' | 'source_d394'>,
): Promise<FilePartner[]> {
  // Keyed by the code as a number. Each source is gathered in a map of its own first, because
  // amounts add up or compete within a source, but between sources the larger one wins.
  const partners = new Map<number, FilePartner>();
  const invoiced = source_saft ? await invoicedInAuditFiles(userId) : new Map<string, number>();
  for (const { source, files, sum, ...query } of [
    ...(source_saft ? ofAuditFiles : []),
    ...(source_d394 ? ofD394 : []),
  ]) {
    // Covers all files of one source. Amounts of 100 and 250 for a company become 350 in D394,
    // where operations add up, but 250 in audit files, where closing balances are compared and the
    // larger one brings its name along.
    const own = new Map<number, FilePartner>();
    for (const { id } of await getDatabase().all<{ id: number }>(files, [userId])) {
      for await (const rows of slices<{ code: string; name: string | null; amount: number }>(id, query)) {
        for (const { code, name, amount } of withShownTexts(rows, 'name')) {
          const cui = romanianCode(code);
          if (cui === null) continue;
          const known = own.get(Number(cui));
          if (!known) own.set(Number(cui), { cui, name, source, amount });
          else if (sum) known.amount += amount;
          else if (amount > known.amount) Object.assign(known, { name, amount });
        }
        // Checked after each slice, so that the map outgrows the limit by one slice at most.
        if (own.size > mostPartners) throw new Refusal(400, tooManyPartners);
      }
    }
    await inTurns(own, ([cui, partner]) => {
      // Who was paid on time has no balance left, and an old debt no invoice.
      partner.amount = Math.max(Math.abs(invoiced.get(`${source} ${cui}`) ?? 0), partner.amount);
      // The -1 lets in a partner whose amount is 0. On a tie the earlier source stays: supplier,
      // then customer, then D394.
      if (partner.amount > (partners.get(cui)?.amount ?? -1)) partners.set(cui, partner);
    });
  }
  return [...partners.values()];
}

/** All of them are in memory. */
const mostPartners = 500_000;
const tooManyPartners = `Importurile au peste ${counted(mostPartners, 'partener', 'parteneri')}. Ștergeți-le pe cele de care nu mai aveți nevoie.`;

/**
 * Both the balances and the invoice totals are read by this list, so their source names agree;
 * partnersOfFiles joins the two by that name and the code.
 */
const auditFileSources = [
  { source: 'SAF-T Furnizor', table: 'suppliers', kind: 'purchase', invoices: 'purchases' },
  { source: 'SAF-T Client', table: 'customers', kind: 'sales', invoices: 'sales' },
] as const;

/** What a partner's invoices of all months come to with VAT, by source and code; each month counts once. */
async function invoicedInAuditFiles(userId: number): Promise<Map<string, number>> {
  const totals = new Map<string, number>();
  const files = (await companiesOf(userId)).flatMap(({ periods }) =>
    periods.flatMap(({ imports }) => imports),
  );
  for (const { id } of files) {
    const books = openBooks(id);
    for (const { source, table, kind, invoices } of auditFileSources) {
      // Invoices name a partner by its id within the file, so the registration codes are looked up
      // anew for each file.
      const codes = await books[table].codes();
      const partner = `invoice.${invoiceTables[kind].partner}`;
      for await (const rows of books[invoices].slices<{ partner: string | null; total: number }>({
        select: `${partner} AS partner, SUM(line.base + line.vat) AS total`,
        groupBy: partner,
      })) {
        for (const { partner: id, total } of rows) {
          const cui = romanianCode(codes.get(id ?? '') ?? '');
          if (cui === null) continue;
          const key = `${source} ${Number(cui)}`;
          // Added with their sign, over months and over ids that share a code; partnersOfFiles
          // takes the absolute value only of the final total.
          totals.set(key, (totals.get(key) ?? 0) + total);
        }
      }
    }
  }
  return totals;
}

/**
 * A missing balance counts as 0: a debit of 300 with no credit gives 300.
 */
const ofAuditFiles = auditFileSources.map(({ source, table }) => ({
  source,
  files: 'SELECT id FROM imports WHERE user_id = ?',
  sum: false,
  select: `registration_number AS code, name,
    ABS(COALESCE(closing_debit_balance, 0)) + ABS(COALESCE(closing_credit_balance, 0)) AS amount`,
  from: table,
  where: "registration_number <> ''",
}));

/** A D390 names partners of other countries only. */
const ofD394 = [
  {
    source: 'D394',
    files: "SELECT id FROM d394_imports WHERE user_id = ? AND COALESCE(tip_d394, '') <> 'D390'",
    // However its name is written.
    sum: true,
    select: `cui_partener AS code, MAX(den_partener) AS name,
      SUM(ABS(COALESCE(baza, 0)) + ABS(COALESCE(tva, 0))) AS amount`,
    from: 'd394_operatiuni',
    where: "cui_partener <> ''",
    groupBy: 'cui_partener',
  },
];

/** The digits of a Romanian company's code; null for a foreign one, and for what is none. */
function romanianCode(written: string): string | null {
  // Only a code that begins with 0 has to pass the validity check; others are taken as extracted.
  const code = extractCui(written);
  // Audit files write 04 or 08 before an internal number of a private person: another company may have it as its code.
  return code?.startsWith('0') && !isValidRoCui(code) ? null : code;
}

function finite(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : 0;
}

/**
 * Whole lei with grouped thousands: 1234.6 is written 1.235.
 */
const lei = new Intl.NumberFormat('ro-RO', { maximumFractionDigits: 0, useGrouping: 'always' });
