/*
 * Three checks on a firm's partners and invoices. vechime_creante spreads each partner's final
 * balance over the latest invoices (invoicesOf, ageOf) and adds up the bands.
 * reconciliere_spv_saft reads one month of the e-Factura archive, matches it with the booked
 * invoices of that month's period and later ones, and reports differences in each direction.
 * verifica_parteneri_bulk gathers partners by company code and asks ANAF, then the Trade Register.
 * Where a month, a day of the archive or a source gives no answer, the result says so instead of
 * passing it off as a finding.
 */
import { addDays, daysBetween, isDate } from '../../../../contract/calendar.ts';
import { cuiCanonic, extractValidRoCui } from '../../../../contract/companyCodes.ts';
import type { EfacturaRow } from '../../../../contract/efactura.ts';
import { onrcStateText } from '../../../../contract/tradeRegister.ts';
import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import { asLongRun, noteFailure } from '../../../base/outside/outsideService.ts';
import { awayFromPlaces } from '../../../base/work/places.ts';
import { getDatabase } from '../../../config/database.ts';
import { readColumns } from '../../../config/database/columns.ts';
import { romanianDate } from '../../../utils/clock.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { addTo, placeholders, slicesOf } from '../../../utils/lists.ts';
import {
  importAsPeriod,
  invoiceTables,
  openBooks,
  periodsBeside,
  periodsBetween,
  periodsOf,
  periodWith,
  type FirmPeriod,
  type InvoiceKind,
} from '../../books/index.ts';
import { counted } from '../../corelatii/texts.ts';
import { invoiceAt, invoicesOfDays, type InvoiceColumns } from '../../efactura/bookedInvoices.ts';
import { matchColumns, type EInvoice } from '../../efactura/invoiceMatching.ts';
import { formatInactivStatus, formatTvaStatus, queryAnaf } from '../../registries/anafApi.ts';
import { canVerifyPartners, problemOfState, verifyCuiBatch } from '../../registries/onrcDb.ts';
import { archiveOf, standingOf, type Archive } from '../../efactura/archiveKnowledge.ts';
import { connectedFirm, lacksOfArchive } from './archive.ts';
import {
  headOf,
  lackingMonths,
  refuseWhileRead,
  requireAnswer,
  requireFiles,
  rezolvaImport,
  whereRead,
} from './imports.ts';
import { meantBy, nobodyOwes, owedByPartners } from './ledger.ts';
import {
  flag,
  listed,
  monthPattern,
  num,
  ofImport,
  omittedOf,
  oneOf,
  optional,
  partnerName,
  text,
  tool,
  whole,
} from './tool.ts';

/** How old balances are, whether all e-invoices were booked, and which partners are a risk. */

const bands = ['0_30', '31_60', '61_90', 'peste_90', 'sold_anterior_declaratiei'] as const;
/**
 * One amount for each band. The last is for what cannot be dated, because a month of invoices is
 * missing or the declaration covers no known months.
 */
type Ages = Record<(typeof bands)[number], number>;

/**
 * Works from balances back to invoices: SAF-T gives a balance for each partner, and the newest
 * invoices are taken as the ones still unpaid.
 */
export const vechimeCreante = tool({
  name: 'vechime_creante',
  title: 'Vechimea creanțelor / datoriilor (aging)',
  description:
    'Vechimea soldurilor pe fiecare partener, la sfârșitul unei declarații SAF-T: 0–30, 31–60, 61–90 și peste 90 de zile. Soldul final se împarte pe facturile partenerului din ultimele 90 de zile, luate din toate lunile declarate, de la cea mai nouă la cea mai veche; ce rămâne este mai vechi. Vechimea este numărul de zile de la data facturii până la sfârșitul perioadei, fiindcă SAF-T nu conține scadențe. Totalurile cuprind toți partenerii, nu doar pe cei listați; cu „partener” răspunsul este despre unul singur. Folosește-l la „cine îmi datorează de peste 90 de zile?” și „cât de vechi e soldul clientului X?”.',
  fields: {
    cui: ofImport.cui,
    tip: oneOf('clienti = creanțe; furnizori = datorii', ['clienti', 'furnizori']),
    import_id: ofImport.import_id,
    luna: ofImport.luna,
    partener: partnerName,
    interval: optional(oneOf('Doar partenerii cu sold de această vechime, cele mai mari întâi', bands)),
    limita: optional(whole('Câți parteneri (implicit 20)', 1, 100)),
  },
  run: async ({ tip, partener = '', interval, limita = 20, ...wanted }, caller) => {
    const period = await rezolvaImport(caller, wanted, { needs: 'balances' });
    // Ages are counted up to the last day of the declaration, so an old declaration gives the same
    // answer whenever it is asked. Only without such a day does today serve.
    const reference = period.lastDay || romanianDate();
    const isMeant = meantBy(partener);
    const owed = (await owedByPartners(period, tip)).filter(({ name, cui }) => isMeant(`${name} ${cui}`));
    // nobodyOwes tells a partner without a balance from one that the declaration does not name at
    // all.
    if (owed.length === 0) return nobodyOwes(period, tip, partener);
    const { periods, missing } = await periodsUntil(period, reference);
    // Whatever was invoiced in a month without invoices would pass for old.
    requireAnswer(periods, 'documents');
    const invoices = new Map<string, DatedTotal[]>();
    // Only partners with a balance matter, so invoices of the others are dropped as they are read.
    const partners = new Set(owed.map(({ partner }) => partner));
    for (const { id } of periods.flatMap(({ imports }) => imports)) {
      for (const [partner, own] of await invoicesOf(id, tip === 'clienti' ? 'sales' : 'purchase', partners)) {
        for (const one of own) addTo(invoices, partner, one);
      }
    }
    // Where a month is missing, nobody knows whether what is left was invoiced in it.
    const rest = period.months.length > 0 && missing.length === 0 ? 'peste_90' : 'sold_anterior_declaratiei';
    const totals = noAges();
    // The totals are added up here, before interval and limita choose whom to show, so they cover
    // each partner that the name filter let through.
    const aged = owed.map(({ partner, name, balance }) => {
      const ages = ageOf(balance, invoices.get(partner) ?? [], reference, rest);
      for (const band of bands) totals[band] += ages[band];
      return { name, balance, ages };
    });
    // Half a hundredth is the threshold: what is smaller is a remainder of the arithmetic, not a
    // debt. Without an interval the order stays that of owedByPartners, largest balance first.
    const wantedOnes = interval
      ? aged.filter(({ ages }) => ages[interval] > 0.005).sort((a, b) => b.ages[interval] - a.ages[interval])
      : aged;
    const shown = wantedOnes.slice(0, limita);
    return {
      ...headOf(period),
      referinta: reference,
      metoda:
        'soldul împărțit pe facturile ultimelor 90 de zile, de la cea mai nouă; „sold_anterior_declaratiei" = partea de sold despre care nu se știe cât e de veche, fiindcă lipsește una dintre aceste luni',
      ...lackingMonths(missing),
      total_pe_intervale: Object.fromEntries(bands.map((band) => [band, num(totals[band])])),
      parteneri: shown.map(({ name, balance, ages }) => ({
        partener: name,
        sold: num(balance),
        vechime: Object.fromEntries(
          bands.filter((band) => ages[band] > 0.005).map((band) => [band, num(ages[band])]),
        ),
      })),
      ...omittedOf('parteneri_omisi', wantedOnes.length - shown.length),
    };
  },
});

/** The periods that hold the invoices of the last 90 days, and the months of which there is none. */
async function periodsUntil(period: FirmPeriod, reference: string) {
  // A period without months has no earlier ones to look for. It gives no missing months either,
  // which is why the caller tests period.months as well before it trusts peste_90.
  if (period.months.length === 0) return { periods: [period], missing: [] };
  const earlier = await periodsBeside(
    period.imports[0],
    (file) => importAsPeriod(file).lastDay < period.firstDay,
  );
  // Counts in whole months. From 2024-04-30 ninety days back is 2024-01-31, so all of January is
  // needed; its older invoices then fall into peste_90.
  const { held, missing } = periodsBetween(
    [...earlier, period],
    addDays(reference, -90).slice(0, 7),
    reference.slice(0, 7),
  );
  return { periods: held, missing };
}

const noAges = (): Ages => ({
  '0_30': 0,
  '31_60': 0,
  '61_90': 0,
  peste_90: 0,
  sold_anterior_declaratiei: 0,
});

/**
 * One invoice: its day cut to ten characters, or "" if it has none, and what is to be paid for it,
 * below zero for a credit note.
 */
interface DatedTotal {
  day: string;
  total: number;
}

/** The balance is made of the latest invoices; what they don't explain is older than all of them, or unknown. */
function ageOf(balance: number, invoices: DatedTotal[], reference: string, older: keyof Ages): Ages {
  const ages = noAges();
  let rest = balance;
  // What a credit note takes back was invoiced before it, most often just before.
  let credited = 0;
  // Newest first. On the same day the smaller total comes first, so a credit note is met before
  // the invoice it may take back. The sort changes the given array, which is built anew for each
  // answer.
  const latestFirst = invoices.sort((a, b) => (a.day === b.day ? a.total - b.total : a.day < b.day ? 1 : -1));
  // With a balance of 1000 at 2024-03-31 and invoices of 600 on 03-20 and 700 on 02-10, 600 goes
  // to 0_30 and the other 400 to 31_60, being 50 days old. Nothing remains for the older band.
  for (const { day, total } of latestFirst) {
    if (rest <= 0.005) break;
    const owed = total - credited;
    // What a credit note leaves over passes to the next older invoice. After -200, an invoice of
    // 150 gives -50: it takes no part of the balance, and 50 is carried on. An invoice of 500
    // would have counted as 300.
    credited = Math.max(0, -owed);
    if (owed <= 0) continue;
    const part = Math.min(rest, owed);
    ages[bandOf(day, reference)] += part;
    rest -= part;
  }
  // Added to what is already there, since invoices older than ninety days may have filled peste_90
  // before.
  if (rest > 0.005) ages[older] += rest;
  return ages;
}

function bandOf(day: string, reference: string): keyof Ages {
  // A day that is no date counts as infinitely old and ends in peste_90. An invoice dated after
  // the reference has a negative age and falls into 0_30.
  const age = isDate(day) ? daysBetween(day, reference) : Infinity;
  // The upper bounds belong to their band: 30 days is still 0_30, 31 is 31_60, and 91 is the first
  // of peste_90.
  return age <= 30 ? '0_30' : age <= 60 ? '31_60' : age <= 90 ? '61_90' : 'peste_90';
}

/** What is to be paid for each invoice of these partners; credit notes stand below zero. */
async function invoicesOf(importId: number, kind: InvoiceKind, partners: Set<string>) {
  const { partner } = invoiceTables[kind];
  const found = new Map<string, DatedTotal[]>();
  const invoices = openBooks(importId)[kind === 'sales' ? 'sales' : 'purchases'];
  // Grouped by invoice, so the owed amounts of its lines become one total. Invoices without a
  // partner code cannot be tied to a balance and are left out.
  for await (const rows of invoices.slices<DatedTotal & { partner: string }>({
    select: `invoice.${partner} AS partner, SUBSTR(COALESCE(invoice.invoice_date, ''), 1, 10) AS day,
      SUM(line.owed) AS total`,
    where: `invoice.${partner} <> ''`,
    groupBy: `line.invoice_id, invoice.${partner}, invoice.invoice_date`,
  })) {
    // The partners are filtered here and not in SQL, where a long list would need as many
    // placeholders.
    for (const { partner: code, ...dated } of rows) if (partners.has(code)) addTo(found, code, dated);
  }
  return found;
}

/**
 * The archive's words for the direction, translated into the kinds of invoice that the books know.
 */
const directions = { emisa: 'sales', primita: 'purchase' } as const;
type Direction = keyof typeof directions;

/**
 * Answers even when no declaration covers the month: then it tells only what the archive holds.
 * The matching itself needs both sides.
 */
export const reconciliereSpvSaft = tool({
  name: 'reconciliere_spv_saft',
  title: 'Reconciliere e-Factura (SPV) ↔ SAF-T',
  description:
    'Compară facturile unei luni din arhiva e-Factura (SPV) cu cele din declarația SAF-T a firmei: ce este în SPV și lipsește din SAF-T, ce este declarat și lipsește din SPV și ce facturi au sume diferite. Firma trebuie să fie conectată la e-Factura, iar declarația lunii încărcată. Folosește-l la „ce facturi din SPV nu sunt în contabilitate?” și „am declarat toate facturile pe martie?”.',
  fields: {
    cui: text('CUI-ul firmei'),
    luna: text('Luna comparată, format YYYY-MM', monthPattern),
    directie: optional(oneOf('Doar emise sau doar primite (implicit ambele)', ['emisa', 'primita'])),
  },
  run: async ({ cui, luna, directie }, { userId }) => {
    const code = cuiCanonic(cui);
    await requireFiles(userId, cui);
    const periods = await periodsOf(userId, cui);
    const period = periodWith(periods, luna);
    // Only when no period holds the month is it checked whether a file is still being read;
    // otherwise the answer would claim that the declaration does not exist.
    if (!period) await refuseWhileRead(userId, cui, luna);
    if (period) requireAnswer([period], 'documents');
    // What arrives late is booked in a later month.
    const imports = period
      ? periods.filter(({ lastDay }) => lastDay >= period.lastDay).flatMap((one) => one.imports)
      : [];
    // Without a direction both are compared, issued invoices first.
    const asked = directie ? [directie] : (['emisa', 'primita'] as const);
    // The first lack is enough: it becomes the warning in the answer and keeps the result from
    // being called perfect.
    const [lack] = await lacksOfArchive(userId, code, luna);
    const connected = await connectedFirm(userId, code);
    const archive = connected && archiveOf(connected);
    // Started once and not awaited here: both directions wait for the same promise, so the archive
    // is read a single time.
    const archived = eInvoicesOf(userId, code, asked, luna);
    const directii = await Promise.all(
      asked.map(async (one) => {
        const [{ [one]: sent }, booked] = await Promise.all([
          archived,
          invoicesOfDays(imports, directions[one], [`${luna}-01`, `${luna}-31`]),
        ]);
        // One invoice on either side is enough to compare. If the archive has some and the books
        // none, they are all reported as missing from SAF-T.
        if (period && sent.length + booked.id.length > 0) {
          return [one, await compared(period.imports[0].id, sent, booked, one, { archive, isWhole: !lack })];
        }
        if (period) return [one, 'Nici SPV, nici SAF-T nu au facturi în această lună.'];
        // Without a declaration nothing may be called missing from it, so the sentence only gives
        // what the archive holds.
        return [
          one,
          sent.length > 0
            ? `SPV are ${counted(sent.length, 'factură', 'facturi')} în ${luna}, dar nu există nicio declarație SAF-T care să acopere luna — de verificat.`
            : `SPV nu are facturi în ${luna}, iar despre SAF-T nu se știe: nicio declarație încărcată nu acoperă luna.`,
        ];
      }),
    );
    return {
      firma_cif: code,
      luna,
      directii: Object.fromEntries(directii) as Record<string, unknown>,
      ...(lack && { avertisment: lack.why }),
      metoda:
        'facturile lunii din declarația care o acoperă și din cele ulterioare, potrivite după partener, număr, dată și sumă; prag diferență 1 RON; lipsa din SPV se caută doar la parteneri din România și doar în zilele pe care arhiva le cuprinde sigur: celelalte facturi sunt numărate în in_saft_neverificabile',
    };
  },
});

type SentInvoice = EInvoice & Pick<EfacturaRow, 'partner_name'>;

/**
 * Reads the month one day at a time, which keeps each result small and lets other work run between
 * days. Each invoice that is sent twice is kept once.
 */
async function eInvoicesOf(userId: number, code: string, asked: readonly Direction[], luna: string) {
  const found: Record<Direction, SentInvoice[]> = { emisa: [], primita: [] };
  // Runs to 31 in each month; a day that does not exist, such as 2024-02-30, simply finds nothing.
  for (let day = 1; day <= 31; day += 1) {
    const date = `${luna}-${String(day).padStart(2, '0')}`;
    // The list of columns and the SELECT name the same fields and must be changed together. The
    // upper bound with ~ also takes in a date followed by a time, as in 2024-03-15T10:00.
    const rows = await readColumns<SentInvoice & { directie: Direction }>(
      getDatabase(),
      [
        ...(['directie', 'invoice_number', 'issue_date', 'partner_cif', 'partner_name'] as const),
        ...(['currency', 'total', 'total_fara_tva'] as const),
      ],
      `SELECT directie, invoice_number, issue_date, partner_cif, partner_name, currency, total, total_fara_tva
       FROM efactura_invoices
       WHERE user_id = ? AND cif = ? AND issue_date BETWEEN ? AND ? AND directie IN (${placeholders(asked)})
         AND invoice_number <> ''
       ORDER BY issue_date, id`,
      [userId, code, date, `${date}~`, ...asked],
    );
    // Some are sent twice.
    const once = { emisa: new Map<string, SentInvoice>(), primita: new Map<string, SentInvoice>() };
    // The rows come as one array for each column, so a place in directie is the same invoice in
    // the others.
    for (const [place, directie] of rows.directie.entries()) {
      const invoice: SentInvoice = {
        invoice_number: rows.invoice_number[place] ?? '',
        issue_date: rows.issue_date[place] ?? null,
        partner_cif: cuiCanonic(rows.partner_cif[place]),
        partner_name: rows.partner_name[place] ?? null,
        currency: rows.currency[place] ?? null,
        total: rows.total[place] ?? 0,
        total_fara_tva: rows.total_fara_tva[place] ?? 0,
      };
      // Invoices count as the same when partner, number, date and total agree; a different total
      // keeps both. The \0 parts the fields, so that "12" with "3" is not taken for "1" with "23".
      // As the date is in the key, looking for repeats within one day is enough.
      const { invoice_number, issue_date, partner_cif, total } = invoice;
      once[directie].set(`${partner_cif}\0${invoice_number}\0${issue_date}\0${total}`, invoice);
    }
    for (const one of asked) for (const invoice of once[one].values()) found[one].push(invoice);
    if (rows.directie.length > 0) await turnOfEventLoop();
  }
  return found;
}

/**
 * Matches one direction and shapes the answer. Each list shows at most fifty entries, while the
 * counts come from the full lists.
 */
async function compared(
  importId: number,
  sent: SentInvoice[],
  booked: InvoiceColumns,
  directie: Direction,
  { archive, isWhole }: { archive: Archive | null; isWhole: boolean },
) {
  const matches = await matchColumns(sent, booked, { ownNumbers: directie === 'emisa' });
  // Differences of up to 1 RON either way are passed over; 1.00 is still accepted, 1.01 is
  // reported.
  const differences = matches.differences.filter(({ difference }) => Math.abs(num(difference)) > 1);
  // Strict on purpose of the word: an invoice that cannot be checked, because its day is not
  // surely held, also prevents it, and so does a gap in the archive.
  const isPerfect =
    isWhole && matches.missingInSaft.length + matches.missingInEfactura.length + differences.length === 0;
  // Of days that the archive does not hold nobody knows what was sent.
  const isHeld = new Map<string, boolean>();
  // Keeps only invoices of days about which the archive is certain. The rest is not dropped but
  // counted in in_saft_neverificabile: of 12 unmatched with 9 on certain days, 9 are listed and 3
  // counted.
  const missing = matches.missingInEfactura.filter((place) => {
    const day = (booked.invoice_date[place] ?? '').slice(0, 10);
    // Without an archive no day is known. The answer is remembered for each day, false as well,
    // because ?? asks again only when nothing is stored.
    const known = isHeld.get(day) ?? (archive !== null && standingOf(archive, day) === 'certain');
    isHeld.set(day, known);
    return known;
  });
  return {
    import_id_saft: importId,
    facturi_spv: sent.length,
    facturi_saft: booked.id.length,
    in_spv_lipsa_din_saft: matches.missingInSaft.slice(0, 50).map((invoice) => ({
      numar: invoice.invoice_number,
      data: invoice.issue_date,
      partener: invoice.partner_name,
      total: num(invoice.total),
      ...(invoice.currency && invoice.currency !== 'RON' && { moneda: invoice.currency }),
    })),
    ...omittedOf('in_spv_lipsa_din_saft_omise', matches.missingInSaft.length - 50),
    in_saft_lipsa_din_spv: missing
      .slice(0, 50)
      .map((place) => invoiceAt(booked, place))
      .map((invoice) => ({
        numar: invoice.invoice_no,
        data: invoice.invoice_date,
        partener: decodeXmlReferences(invoice.partner_name),
        total: num(invoice.total + invoice.tax),
      })),
    ...omittedOf('in_saft_lipsa_din_spv_omise', missing.length - 50),
    ...omittedOf('in_saft_neverificabile', matches.missingInEfactura.length - missing.length),
    diferente_sume: differences.slice(0, 50).map(({ eInvoice, place, difference, basis }) => {
      // The basis says which amounts were compared, and both sides must follow it: net sets
      // total_fara_tva against the booked total, otherwise the tax is added to the booked one.
      const own = invoiceAt(booked, place);
      return {
        numar: eInvoice.invoice_number,
        total_spv: num(basis === 'net' ? eInvoice.total_fara_tva : eInvoice.total),
        total_saft: num(basis === 'net' ? own.total : own.total + own.tax),
        diferenta: Math.abs(num(difference)),
        sume: basis === 'net' ? 'fără TVA' : 'cu TVA',
      };
    }),
    ...omittedOf('diferente_sume_omise', differences.length - 50),
    ...(isPerfect && { concluzie: 'Reconciliere perfectă ✔' }),
  };
}

/**
 * Screens partners by company code, so one who is both customer and supplier is asked about once
 * and carries both roles. A source that fails does not stop the other.
 */
export const verificaParteneriBulk = tool({
  name: 'verifica_parteneri_bulk',
  title: 'Screening de risc pe toți partenerii',
  description:
    'Verifică toți partenerii (clienți și furnizori) dintr-o declarație SAF-T în sursele publice: la ANAF inactivitatea fiscală și codul de TVA anulat, la Registrul Comerțului radierea, dizolvarea, insolvența și alte stări negative. Implicit îi întoarce doar pe cei cu probleme; surse_fara_raspuns spune ce sursă nu a putut fi întrebată. Durează câteva secunde la sute de parteneri. Folosește-l la „am furnizori inactivi fiscal?” și „care dintre clienți e în insolvență?”; pentru o singură firmă folosește verifica_cui sau onrc_firma, iar pentru lista partenerilor urmăriți monitorizare_parteneri.',
  fields: {
    ...ofImport,
    doar_probleme: optional(flag('true (implicit) = doar partenerii cu probleme')),
  },
  run: async ({ doar_probleme: onlyProblems = true, ...wanted }, caller) => {
    const period = await rezolvaImport(caller, wanted, { needs: 'books' });
    const all = new Map<string, ScreenedPartner>();
    for (const { id } of period.imports) await addPartnersWithCode(all, id);
    // The map keeps the order in which partners were added, so customers of the first import come
    // before its suppliers when the limit cuts. The rest is reported as omitted.
    const partners = new Map([...all].slice(0, mostScreened));
    if (partners.size === 0) {
      return `Declarația nu conține parteneri cu CUI românesc valid.${whereRead([period])}`;
    }
    const codes = [...partners.keys()];
    const problems = new Map<string, string[]>();
    // Partners about whom at least one source was silent. They may still have a problem from the
    // other source, but are never listed as without problems.
    const unanswered = new Set<string>();
    const silent: string[] = [];
    // Fills problems, unanswered and silent from outside its own scope, one source after the
    // other. It must have ended before the lists below are built.
    const askRegisters = async () => {
      for (const [source, ask] of [
        ['ANAF', askTaxAuthority],
        ['ONRC', askTradeRegister],
      ] as const) {
        const missed = await ask(codes, (cui, problem) => addTo(problems, cui, problem));
        // A source that missed some codes is marked as partial; one that missed them all is named
        // alone.
        if (missed.length > 0) silent.push(missed.length < codes.length ? `${source} (parțial)` : source);
        for (const cui of missed) unanswered.add(cui);
      }
    };
    await awayFromPlaces(() => asLongRun(askRegisters));
    const found = [...problems].map(([cui, probleme]) => {
      const partner = partners.get(cui);
      return { cui, nume: partner?.name || null, tip: [...(partner?.roles ?? [])].join('+'), probleme };
    });
    // Having no problem is not enough: both sources must have answered. With doar_probleme left at
    // true this list is not shown.
    const fine = [...partners]
      .filter(([cui]) => !problems.has(cui) && !unanswered.has(cui))
      .map(([cui, { name }]) => ({ cui, nume: name || null }));
    return {
      ...headOf(period),
      parteneri_verificati: partners.size,
      ...omittedOf('parteneri_omisi', all.size - partners.size),
      ...(silent.length > 0 && {
        surse_fara_raspuns: silent,
        parteneri_fara_raspuns_complet: unanswered.size,
      }),
      cu_probleme: found.length,
      ...listed('probleme', found, 100),
      ...(!onlyProblems && listed('fara_probleme', fine, 100)),
    };
  },
});

/**
 * Bounds the questions put to outside services: with batches of 100, ANAF is asked about at most
 * three.
 */
const mostScreened = 300;

interface ScreenedPartner {
  name: string;
  roles: Set<'client' | 'furnizor'>;
}

/** By company code; private persons and foreign companies have none. */
async function addPartnersWithCode(found: Map<string, ScreenedPartner>, importId: number): Promise<void> {
  const books = openBooks(importId);
  for (const [role, partners, kind] of [
    ['client', books.customers, 'sales'],
    ['furnizor', books.suppliers, 'purchase'],
  ] as const) {
    // Merges by company code: the first name that is not empty stays, and roles collect in a set.
    // Partners without a valid Romanian code end here.
    const add = (cui: string | null, name = '') => {
      if (!cui) return;
      const known = found.get(cui) ?? { name: '', roles: new Set() };
      known.name ||= decodeXmlReferences(name);
      known.roles.add(role);
      found.set(cui, known);
    };
    const [names, vatNumbers, codes] = [
      await partners.names(),
      await partners.vatNumbers(),
      await partners.codes(),
    ];
    // The balances may name a partner more than once, for instance on several accounts, hence the
    // set. It also tells below who was already added.
    const listedOnes = new Set([...(await partners.balances()).values()].map(({ partner_id }) => partner_id));
    for (const partner of listedOnes) {
      const vatNumber = vatNumbers.get(partner);
      // A VAT number, where there is one, decides alone: if it is not a valid Romanian code, as
      // with a foreign partner, the registered code is not tried instead.
      const cui = vatNumber ? extractValidRoCui(cuiCanonic(vatNumber)) : registeredCode(codes.get(partner));
      add(cui, names.get(partner));
    }
    // Some programs leave out partners without a balance: their invoices alone name them.
    for (const partner of await invoicedPartners(importId, kind))
      if (!listedOnes.has(partner)) add(registeredCode(partner));
  }
}

/** Two digits tell the kind of partner: 00 stands before a company's code, others before persons and foreigners. */
function registeredCode(written = ''): string | null {
  // So "01…" to "09…" give null, whatever follows, while "00…" goes on to the check of the code
  // itself. Without this a person's number might pass for a company's.
  return /^0[1-9]/.test(written) ? null : extractValidRoCui(cuiCanonic(written));
}

/**
 * Grouping gives each code once in a slice, and the set keeps it once over all slices.
 */
async function invoicedPartners(importId: number, kind: InvoiceKind): Promise<Set<string>> {
  const { invoices, partner } = invoiceTables[kind];
  const found = new Set<string>();
  for await (const rows of openBooks(importId).slices<{ code: string }>({
    select: `line.${partner} AS code`,
    from: invoices,
    where: `line.${partner} <> ''`,
    groupBy: `line.${partner}`,
  })) {
    for (const { code } of rows) found.add(code);
  }
  return found;
}

type Tell = (cui: string, problem: string) => void;

/** Gives the codes about which nobody answered. */
async function askTaxAuthority(codes: string[], tell: Tell): Promise<string[]> {
  const today = romanianDate();
  const missed: string[] = [];
  for (const batch of slicesOf(codes, 100)) {
    // Each batch has its own try, so a failure costs the answers of at most a hundred partners and
    // the next batch is still asked.
    try {
      const { found, _source: mirror, _missing = [] } = await queryAnaf(batch, today);
      // If the answer names a _source, the whole batch counts as unanswered, yet the problems
      // found in it are still told below. Codes are compared as numbers because their written
      // forms may differ.
      const silent = new Set((mirror ? batch : _missing).map(Number));
      missed.push(...batch.filter((cui) => silent.has(Number(cui))));
      const own = new Map(batch.map((cui) => [Number(cui), cui]));
      for (const entry of found) {
        // Leads back from the number in the answer to the code as it was asked, which is the key
        // used for partners. An entry that was not asked for is skipped.
        const cui = own.get(Number(entry.date_generale?.cui));
        if (!cui) continue;
        const inactivity = formatInactivStatus(entry.stare_inactiv);
        if (inactivity.status) tell(cui, `ANAF: inactiv fiscal (${inactivity.text})`);
        const vat = formatTvaStatus(entry.inregistrare_scop_Tva);
        // Having no VAT registration is no problem in itself; only one that was cancelled is told.
        if (!vat.status && /radiat/i.test(vat.text)) {
          // Shortens the text for the brackets: "NU — radiat din 2023-05-01" becomes "din
          // 2023-05-01".
          tell(cui, `ANAF: cod de TVA anulat (${vat.text.replace(/^NU — radiat din /, 'din ')})`);
        }
      }
    } catch (error) {
      noteFailure('[MCP bulk ANAF]', error);
      missed.push(...batch);
    }
  }
  return missed;
}

/**
 * All or nothing, unlike the batches above: if the register cannot be asked or fails, each code is
 * given back as unanswered.
 */
async function askTradeRegister(codes: string[], tell: Tell): Promise<string[]> {
  try {
    if (!canVerifyPartners()) return codes;
    for (const entry of await verifyCuiBatch(codes)) {
      // A firm that the register does not hold raises no problem, nor does an idle one. Both count
      // as answered.
      const problem = entry.found && problemOfState(entry);
      if (!problem || problem === 'idle') continue;
      tell(entry.cui, `ONRC: ${onrcStateText(entry.stari)}`);
    }
    return [];
  } catch (error) {
    noteFailure('[MCP bulk ONRC]', error);
    return codes;
  }
}
