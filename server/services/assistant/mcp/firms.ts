/*
 * Defines tools that an assistant can call to answer questions about a user's firms from the SAF-T
 * declarations stored for that user, plus one that reads the list of watched partners. A tool's
 * run function gets the checked arguments and the caller, reads through the books, analysis or
 * monitoring services, and returns either a Romanian sentence or an object with Romanian keys.
 * Questions about a single declaration go through rezolvaImport, which settles the period and
 * refuses files that cannot answer; questions about a span of months compare it with the loaded
 * periods and name the months that have no declaration. Lists are cut to a limit and the reply
 * says how many entries were left out, so that a short list is not taken for a complete one.
 */
import { firmCode } from '../../../../contract/companyCodes.ts';
import { kindOf } from '../../../../contract/fileContents.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import type { StoredResult } from '../../../../contract/results.ts';
import { sortedByName } from '../../../utils/alphabet.ts';
import { cutText } from '../../../utils/cutText.ts';
import { groupedBy } from '../../../utils/lists.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { withShownTexts } from '../../../utils/shownTexts.ts';
import { computeStatisticaUe } from '../../analyses/euTrade.ts';
import { computeProductAnalysis } from '../../analyses/products/index.ts';
import {
  chartOfPeriod,
  companiesOf,
  hasDocuments,
  importAsPeriod,
  latestPeriod,
  monthsOf,
  periodsBetween,
  periodsOf,
  type FirmPeriod,
} from '../../books/index.ts';
import { adviceIn, plainDetails } from '../../corelatii/resultGroups.ts';
import { resultCounts, resultRows } from '../../corelatii/resultViews.ts';
import { listWatched } from '../../monitoring/watchlist.ts';
import {
  comparisonErrorsOf,
  declarationOf,
  findingsOf,
  headOf,
  lackingMonths,
  loadedOf,
  periodsWithin,
  refuseWhileRead,
  requireFiles,
  rezolvaImport,
  storedImports,
  unknownFirm,
} from './imports.ts';
import { accountPrefix, meantBy, nobodyOwes, owedByPartners } from './ledger.ts';
import {
  asName,
  flag,
  listed,
  monthPattern,
  num,
  ofFirm,
  ofImport,
  omittedOf,
  oneOf,
  optional,
  partnerName,
  text,
  tool,
  whole,
} from './tool.ts';

/** What the account knows of its firms: their declarations, findings, trade, partners and balances. */

export const listaFirme = tool({
  name: 'lista_firme',
  title: 'Firmele utilizatorului',
  description:
    'Listează firmele utilizatorului care au declarații SAF-T (D406) încărcate: CUI, denumire, numărul declarațiilor, perioadele acoperite și numărul de erori, avertismente și verificări trecute din ultima declarație, iar separat, unde a fost comparată cu D300, D390 sau D394, erorile față de ele (erori_fata_de_declaratii). Începe de aici: celelalte instrumente despre firmele utilizatorului cer CUI-ul întors de acesta. Răspunde la „ce firme am în cont?” și, cu „nume”, găsește CUI-ul unei firme pomenite după nume; fără el listează cel mult 100, cele cu ultimele declarații încărcate.',
  fields: { nume: optional(text('Doar firmele cu acest text în denumire sau în CUI', asName)) },
  run: async ({ nume = '' }, { userId, scope }) => {
    // A null scope means the whole account; otherwise only files of the one firm the access key
    // belongs to remain. Both sides pass through firmCode, so the comparison does not depend on
    // how the code was written in the file. Files without a CUI are dropped, since the other tools
    // need one to find the firm.
    const files = (await storedImports(userId)).filter(
      ({ cui }) => cui && (scope === null || firmCode(cui) === firmCode(scope)),
    );
    // refuseWhileRead throws a 409 if a matching file is still being processed, so the sentences
    // below are reached only when nothing is on its way. Without that wait, a user who has just
    // uploaded a first file would be told that there is none.
    if (files.length === 0) {
      await refuseWhileRead(userId, scope);
      return scope === null
        ? 'Utilizatorul nu are nicio declarație SAF-T încărcată.'
        : 'Firma acestei chei de acces nu are nicio declarație SAF-T încărcată.';
    }
    // Looked up further down by the firmCode of the group, so the cui that companiesOf gives has
    // to be in that same form. A firm that is not found gets an empty list of periods, and
    // firmEntry then falls back on its files.
    const periodsByCode = new Map((await companiesOf(userId)).map(({ cui, periods }) => [cui, periods]));
    const isMeant = meantBy(nume);
    // The search runs after grouping and asks whether some file of the firm matches, so a firm
    // that changed its name is found under the old one too and still keeps all its files for the
    // entry. The code is part of the searched text, which lets a piece of the CUI match as well.
    const firms = [...groupedBy(files, ({ cui }) => firmCode(cui))].filter(([code, ofFirm]) =>
      ofFirm.some(({ company_name }) => isMeant(`${company_name ?? ''} ${code}`)),
    );
    if (firms.length === 0) return `Nicio firmă din cont nu are „${nume.trim()}” în denumire sau în CUI.`;
    // storedImports orders by id, so the last file of a group is the one stored last. Firms whose
    // last ids are 12, 40 and 31 come out as 40, 31, 12. The order must be set before the cut
    // below, which would otherwise drop recent firms.
    const newest = firms.sort(([, a], [, b]) => (b.at(-1)?.id ?? 0) - (a.at(-1)?.id ?? 0));
    // The reply is a list of firms, so what it lacks stands in a last entry.
    const more = newest.length - mostFirms;
    const entries = newest
      .slice(0, mostFirms)
      .map(([code, ofFirm]) => firmEntry(ofFirm, periodsByCode.get(code) ?? []));
    // With 130 firms the reply has 100 entries followed by { firme_omise: 30 }; with 100 or fewer
    // nothing is added.
    return [...entries, ...(more > 0 ? [{ firme_omise: more }] : [])];
  },
});

/**
 * The tool's description tells the assistant the same number, so the two have to change together.
 * Standing below the tool is fine, because run reads it only when called, after the module has
 * loaded.
 */
const mostFirms = 100;

/**
 * Builds one firm's entry from all its files, given in the order they were stored, and its
 * periods, which may be empty. There must be at least one file: the reduce calls have no starting
 * value and would throw on an empty list.
 */
function firmEntry(files: ImportRow[], periods: FirmPeriod[]) {
  // Files that name no period make none: of those the one that was stored last counts.
  const latest = latestPeriod(periods) ?? files.slice(-1).map(importAsPeriod)[0];
  // Turns year and month into one number that can be compared across years: 2024-12 gives 24300
  // and 2025-01 gives 24301. A file that names neither counts as 0 and so comes before any dated
  // one.
  const start = (file: ImportRow) => (file.period_start_year ?? 0) * 12 + (file.period_start ?? 0);
  const end = (file: ImportRow) => (file.period_end_year ?? 0) * 12 + (file.period_end ?? 0);
  // The strict comparison here and in the next reduce keeps the file that was stored earlier when
  // two start or end in the same month.
  const first = files.reduce((one, other) => (start(other) < start(one) ? other : one));
  const last = files.reduce((one, other) => (end(other) > end(one) ? other : one));
  // Files may carry different names or none: sorting puts the empty ones first, so taking the last
  // gives a real name whenever there is one. Declarations are counted by kind and months, so two
  // segments for March and one file for April make 2. A file without months is counted by its id
  // instead, or all such files of a kind would merge into one.
  return {
    cui: latest?.imports[0].cui,
    denumire: files
      .map(({ company_name }) => company_name ?? '')
      .sort()
      .at(-1),
    // A month in segments is one.
    declaratii: new Set(files.map((file) => `${kindOf(file)} ${monthsOf(file).join() || file.id}`)).size,
    perioade: `${first.perioada || '?'} … ${last.perioada || '?'}`,
    ultima_declaratie: latest && { ...declarationOf(latest), ...findingsOf(latest) },
  };
}

export const verificariFirma = tool({
  name: 'verificari_firma',
  title: 'Rezultatele verificărilor SAF-T',
  description:
    'Rezultatele verificărilor de conformitate (sute de reguli de TVA, contabilitate, ANAF, Registrul Comerțului și e-Factura) pentru o declarație SAF-T a firmei: ultima sau cea indicată prin import_id. „status” alege doar erorile sau doar avertismentele. Fiecare rezultat are detaliile concrete (conturi, sume, documente), valoarea așteptată și cea găsită, plus temeiul legal în referinta_legala; cauzele posibile și soluțiile stau o singură dată pentru fiecare cod, în solutii. „total” numără separat erorile față de D300, D390 și D394 (erori_fata_de_declaratii), ale căror rânduri se văd în aplicație, la „Corelații Declarații”. Folosește-l la „ce erori are firma X?” și „cum le corectez?”; când explici o corecție, citează temeiul legal.',
  fields: {
    ...ofImport,
    status: optional(oneOf('Filtru (implicit: eroare + avertisment)', ['eroare', 'avertisment', 'toate'])),
    limita: optional(whole('Câte rezultate (implicit 50)', 1, 200)),
  },
  run: async ({ status, limita: limit = 50, ...wanted }, caller) => {
    // With checked set, a declaration whose first checks are still running is refused. Its counts
    // would otherwise read as if few or no errors had been found.
    const period = await rezolvaImport(caller, wanted, { checked: true });
    // An empty status means no filter, and both "toate" and a missing status end up as that. The
    // difference between the two is made further down, where passed checks are dropped only if no
    // status was given.
    const filters = {
      categorie: '',
      status: status === 'eroare' || status === 'avertisment' ? status : '',
      page: 1,
      limit,
    };
    const counts = { total: 0, eroare: 0, avertisment: 0, ok: 0 };
    const results: StoredResult[] = [];
    // A period can consist of several segments, each with results of its own, so counts are added
    // up and rows gathered over all of them. The same limit goes into each query, so the gathered
    // rows can exceed it and are cut again after sorting.
    for (const { id } of period.imports) {
      const own = (await resultCounts(id, filters)).counts;
      for (const kind of ['total', 'eroare', 'avertisment', 'ok'] as const) counts[kind] += own[kind];
      for await (const rows of resultRows(id, filters)) results.push(...rows);
    }
    // Errors come first and warnings next, so leaving out the others shortens nothing.
    const rank = ({ status: own }: StoredResult) => (own === 'eroare' ? 0 : own === 'avertisment' ? 1 : 2);
    // The sort has to come before the cut, because rows arrive segment by segment and a warning of
    // the first would stand before an error of the second. With 3 errors, 4 warnings, 60 passed
    // checks, limit 50 and no status, the cut leaves 50 rows and the filter 7.
    const shown = results
      .sort((a, b) => rank(a) - rank(b))
      .slice(0, limit)
      .filter((result) => status || rank(result) < 2);
    // How many results the request covers, from which the omitted ones are worked out. Without a
    // status these are errors and warnings together: 30 and 40 make 70, so with 50 shown the reply
    // reports 20 omitted.
    const matching = {
      eroare: counts.eroare,
      avertisment: counts.avertisment,
      toate: counts.total,
      problems: counts.eroare + counts.avertisment,
    }[status ?? 'problems'];
    // Pairs of rule code and advice, taken only from the rows shown. Object.fromEntries keeps the
    // last pair for a repeated code, which is how a rule that failed many times gets its advice
    // once. The local text hides the imported field helper of that name.
    const advice = shown.flatMap(({ cod_regula, detalii }) => {
      const text = adviceIn(detalii);
      return cod_regula && text ? [[cod_regula, text] as const] : [];
    });
    return {
      ...headOf(period),
      total: {
        erori: counts.eroare,
        ...comparisonErrorsOf(period),
        avertismente: counts.avertisment,
        ok: counts.ok,
      },
      rezultate: shown.map((result) => ({
        cod: result.cod_regula,
        categorie: result.categorie,
        status: result.status,
        regula: result.regula,
        detalii: cutText(plainDetails(result), 500, '…'),
        valoare_asteptata: result.valoare_asteptata,
        valoare_gasita: result.valoare_gasita,
        diferenta: result.diferenta,
        referinta_legala: result.referinta_legala,
      })),
      ...omittedOf('rezultate_omise', matching - shown.length),
      ...(advice.length > 0 && { solutii: Object.fromEntries(advice) }),
    };
  },
});

export const analizaProduse = tool({
  name: 'analiza_produse',
  title: 'Analiză produse, clienți și furnizori',
  description:
    'Analiza produselor și serviciilor de pe liniile facturilor din declarațiile SAF-T ale firmei: cele mai vândute și mai cumpărate produse, cei mai mari clienți și furnizori cu ponderea lor, economii posibile la achiziții și alerte (vânzare sub cost, prețuri preferențiale pentru un client, cote de TVA inconsecvente). Sume în RON, fără TVA. Folosește-l la „ce s-a vândut cel mai bine în trimestrul 2?”, „cine sunt clienții principali?”, „unde plătesc prea mult?”.',
  fields: {
    ...ofFirm,
    de_la: optional(text('Luna de început, format YYYY-MM', monthPattern)),
    pana_la: optional(text('Luna de sfârșit, format YYYY-MM', monthPattern)),
    top: optional(whole('Câte produse/parteneri per listă (implicit 10)', 1, 50)),
  },
  run: async ({ cui, de_la: from = '', pana_la: to = '', top = 10 }, { userId }) => {
    const periods = await periodsOf(userId, cui);
    // Throws a 400 for a month that does not exist or a span written backwards, so it stands
    // before the analysis. An open side reaches to the firm's first or last loaded month: from
    // 2024-03 with no end and files up to 2024-06 covers March to June.
    const { held, missing } = periodsWithin(periods, from, to);
    const analysis = await computeProductAnalysis(userId, cui.trim(), { from, to });
    const { months, totals, partners, alerts, oportunitati } = analysis;
    // Two causes are told apart: the firm has declarations but none touches the span, in which
    // case the reply names the loaded months, or there are no invoice lines to analyse. An empty
    // analysis would look like a firm without sales.
    if (months.length === 0) {
      throw new Refusal(
        404,
        periods.length > 0 && held.length === 0
          ? `Nicio declarație încărcată nu cuprinde aceste luni. ${loadedOf(periods)}`
          : 'Firma nu are facturi cu linii în declarațiile încărcate (sau CUI greșit).',
      );
    }
    // A missing average price stays null, so it cannot be mistaken for a price of zero.
    const products = (list: typeof analysis.topPurchases) =>
      list.slice(0, top).map(({ name, amount, qty, avgPrice, partnersCount }) => ({
        produs: name,
        valoare: num(amount),
        cantitate: num(qty),
        pret_mediu: avgPrice === null ? null : num(avgPrice),
        parteneri: partnersCount,
      }));
    // The share arrives as a fraction and leaves as a percentage: 0.25 becomes 25.
    const largest = (list: typeof partners.clients) =>
      list.slice(0, top).map(({ name, amount, share, productsCount }) => ({
        nume: name,
        valoare: num(amount),
        pondere_pct: num(share * 100),
        produse: productsCount,
      }));
    // The omitted counts come from productCounts and not from the length of the lists, which need
    // not hold all products. With 8 products and a top of 10 the difference handed to omittedOf is
    // negative.
    return {
      firma: analysis.company_name,
      cui: analysis.cui,
      luni: months,
      ...lackingMonths(missing),
      total_vanzari: num(totals.sales),
      total_achizitii: num(totals.purchases),
      nota: 'Totalurile cuprind doar liniile facturilor: vânzările cu bon fiscal nu au. Toate veniturile le dă sumar_firma.',
      top_vandute: products(analysis.topSales),
      ...omittedOf('vandute_omise', analysis.productCounts.sales - top),
      top_cumparate: products(analysis.topPurchases),
      ...omittedOf('cumparate_omise', analysis.productCounts.purchases - top),
      top_clienti: largest(partners.clients),
      top_furnizori: largest(partners.suppliers),
      economii_potentiale_achizitii: {
        total: num(oportunitati.totalEconomii),
        top: oportunitati.economii.slice(0, top).map(({ name, saving, minSupplier }) => ({
          produs: name,
          economie: num(saving),
          furnizor_ieftin: minSupplier,
        })),
      },
      alerte: {
        ...listed(
          'vanzare_sub_cost',
          alerts.subCost.map(({ name, avgBuy, avgSell, diffPct }) => ({
            produs: name,
            pret_achizitie: num(avgBuy),
            pret_vanzare: num(avgSell),
            diferenta_pct: num(diffPct),
          })),
          top,
        ),
        ...listed(
          'preturi_preferentiale_client',
          alerts.preturiPreferentiale.map(({ name, partner, devPct }) => ({
            produs: name,
            client: partner,
            abatere_pct: num(devPct),
          })),
          top,
        ),
        ...listed(
          'tva_inconsistent',
          alerts.tvaInconsistent.map(({ name, side, taxCodes }) => ({
            produs: name,
            parte: side,
            coduri: taxCodes,
          })),
          top,
        ),
      },
    };
  },
});

export const monitorizareParteneri = tool({
  name: 'monitorizare_parteneri',
  title: 'Partenerii monitorizați',
  description:
    'Lista partenerilor urmăriți în contul utilizatorului, cu starea lor la ANAF de la ultima verificare automată: înregistrat sau radiat, plătitor de TVA, TVA la încasare, split TVA, inactiv fiscal, alerta și data verificării (1 = da, 0 = nu, null = necunoscut). Cu doar_alerte=true rămân doar cei cu o alertă. Folosește-l la „are vreun partener urmărit probleme?”. Pentru o firmă care nu e în listă folosește verifica_cui.',
  fields: { doar_alerte: optional(flag('true = doar partenerii cu alertă (implicit: toți)')) },
  run: async ({ doar_alerte: onlyAlerts }, { userId, scope }) => {
    const all = (await listWatched(userId)).filter(
      ({ cui }) => scope === null || firmCode(cui) === firmCode(scope),
    );
    if (all.length === 0) return 'Lista de monitorizare a partenerilor este goală.';
    const watched = sortedByName(
      all.filter(({ alerta }) => !onlyAlerts || alerta),
      ({ company_name }) => company_name,
    );
    // Whom nobody has looked up has no alert either.
    const unknown = all.filter(({ last_check }) => !last_check).length;
    // Since the whole list was not empty, this happens only when doar_alerte left nobody. Partners
    // that were never checked are mentioned so that the absence of an alert is not read as a good
    // result: with 5 of 12 unchecked the sentence ends in "5 din 12".
    if (watched.length === 0) {
      const others = unknown > 0 ? ` Încă neverificați la ANAF: ${unknown} din ${all.length}.` : '';
      return `Niciun partener monitorizat nu are alertă.${others}`;
    }
    // The fields are picked by name, so a column added to the watch list does not reach the
    // assistant until it is added here.
    const partners = watched.map((partner) => ({
      cui: partner.cui,
      company_name: partner.company_name,
      nota: partner.nota,
      last_check: partner.last_check,
      status_activ: partner.status_activ,
      status_tva: partner.status_tva,
      status_tva_incasare: partner.status_tva_incasare,
      status_split_tva: partner.status_split_tva,
      status_inactiv: partner.status_inactiv,
      alerta: partner.alerta,
      created_at: partner.created_at,
    }));
    // The total counts all partners that passed the filter, also those beyond the 500 that are
    // listed; the rest are reported under parteneri_omisi.
    return { total: watched.length, ...listed('parteneri', partners, 500, 'parteneri_omisi') };
  },
});

export const statisticaUe = tool({
  name: 'statistica_ue',
  title: 'Statistică UE (intracomunitar)',
  description:
    'Achizițiile și vânzările intracomunitare (cu parteneri din alte state UE) ale unei firme a utilizatorului într-un trimestru, pe luni, conturi și țări, în RON, din declarațiile SAF-T încărcate. Folosește-l la „cât am cumpărat din UE în trimestrul trecut?” și „în ce state membre vindem?”. Importurile din afara UE nu intră aici.',
  fields: {
    ...ofFirm,
    trimestru: optional(whole('Trimestrul 1–4 (implicit: trimestrul anterior)', 1, 4)),
    an: optional(whole('Anul (implicit: anul trimestrului anterior)', 2000)),
  },
  run: async ({ cui, trimestru, an }, { userId }) => {
    // Throws if the firm has no stored files, or if its first one is still being read. Only after
    // this can an empty quarter be put down to the firm's trade or its missing months, and not to
    // an unknown CUI.
    await requireFiles(userId, cui);
    const statistics = await computeStatisticaUe(userId, cui, trimestru, an);
    // Takes the first and the third month of the quarter, such as 2024-04 and 2024-06, as the
    // bounds for finding months without a declaration. Only periods that pass hasDocuments count
    // as present there.
    const [first = '', , last = ''] = statistics.months.map(({ month }) => month);
    const { missing } = periodsBetween(await periodsOf(userId, cui, hasDocuments), first, last);
    // Months without intra-EU rows are left out. That alone does not tell whether nothing was
    // traded or nothing was declared, which is why the missing months are reported separately in
    // the reply.
    const months = statistics.months
      .filter(({ rows }) => rows.length > 0)
      .map(({ month, rows, totals }) => ({
        luna: month,
        total_vanzari: num(totals.sales),
        total_achizitii: num(totals.purchases),
        ...listed(
          'randuri',
          rows.map((row) => ({
            cont: row.account_id,
            denumire_cont: row.account_description,
            tara: row.tara_nume || row.tara,
            vanzari: num(row.sales),
            achizitii: num(row.purchases),
          })),
          40,
        ),
      }));
    return {
      firma: statistics.company_name,
      cui: statistics.cui,
      trimestru: statistics.trimestru,
      an: statistics.an,
      declaratii: statistics.imports,
      total_vanzari_ue: num(statistics.grandTotals.sales),
      total_achizitii_ue: num(statistics.grandTotals.purchases),
      ...lackingMonths(missing),
      luni: months.length > 0 ? months : noUnionTrade(missing.length),
    };
  },
});

/**
 * Chooses the sentence that replaces an empty list of months. With 0 missing it can state that
 * there was no trade, with 1 or 2 it says so only for the declared months, and with all 3 of the
 * quarter it says that nothing is known.
 */
function noUnionTrade(unknownMonths: number): string {
  if (unknownMonths === 0) return 'Nicio operațiune intracomunitară în trimestrul selectat.';
  return unknownMonths === 3
    ? 'Nu se știe: nicio declarație încărcată nu cuprinde acest trimestru.'
    : 'Nicio operațiune intracomunitară în lunile declarate; despre celelalte luni ale trimestrului nu se știe nimic.';
}

export const balantaFirma = tool({
  name: 'balanta_firma',
  title: 'Balanța de verificare (conturi)',
  description:
    'Soldurile inițiale și finale ale conturilor dintr-o declarație SAF-T a unei firme a utilizatorului, toate sau doar cele care încep cu un prefix (4 = terți, 411 = clienți, 5121 = bănci). Folosește-l la „câți bani avem în bancă?” și „arată-mi balanța”. Veniturile și cheltuielile se închid lunar, deci nu au sold, iar în soldul contului 121 poate sta și rezultatul anului trecut: veniturile, cheltuielile și profitul, ale lunii și ale anului, le dă sumar_firma, iar rulajul și mișcările unui singur cont fisa_cont.',
  fields: {
    ...ofImport,
    cont: optional(text('Prefix de cont contabil (ex. 411, 401, 5121)')),
    limita: optional(whole('Câte conturi (implicit 100)', 1, 300)),
  },
  run: async ({ cont = '', limita = 100, ...wanted }, caller) => {
    // Without an import or a month this is the firm's latest period. A file without a list of
    // accounts is refused with the reason, where an empty balance would pass for an answer.
    const period = await rezolvaImport(caller, wanted, { needs: 'list of accounts' });
    const prefix = accountPrefix(cont);
    // An empty prefix matches every account. Codes are compared as text, not as numbers, so an
    // account is followed by its subaccounts: 401, 4011, 411, 5121. The filter has already made a
    // new array, so sorting leaves the chart itself as it was.
    const accounts = (await chartOfPeriod(period))
      .filter(({ account_id }) => account_id.startsWith(prefix))
      .sort((a, b) => (a.account_id < b.account_id ? -1 : a.account_id > b.account_id ? 1 : 0));
    const rows = withShownTexts(accounts.slice(0, limita), 'description').map((account) => ({
      cont: account.account_id,
      denumire: account.description,
      si_debit: num(account.sid),
      si_credit: num(account.sic),
      sf_debit: num(account.sfd),
      sf_credit: num(account.sfc),
    }));
    // The omitted count is taken against the accounts that match the prefix, not the whole chart:
    // 250 matching with a limit of 100 gives 150.
    return {
      ...headOf(period),
      conturi_returnate: rows.length,
      conturi: rows,
      ...omittedOf('conturi_omise', accounts.length - rows.length),
    };
  },
});

export const solduriParteneri = tool({
  name: 'solduri_parteneri',
  title: 'Solduri clienți / furnizori',
  description:
    'Partenerii cu cele mai mari solduri finale dintr-o declarație SAF-T a unei firme a utilizatorului, implicit ultima: ce au de plătit clienții sau ce datorează firma furnizorilor. Folosește-l la „cine îmi datorează bani?” și „cui avem de plătit?”. Pentru vechimea acestor solduri folosește vechime_creante.',
  fields: {
    ...ofImport,
    tip: oneOf('clienti = creanțe de încasat; furnizori = datorii de plătit', ['clienti', 'furnizori']),
    partener: partnerName,
    limita: optional(whole('Câți parteneri (implicit 20)', 1, 100)),
  },
  run: async ({ tip, partener = '', limita = 20, ...wanted }, caller) => {
    // Passes its own text for a firm that is not found, in place of the default one that speaks of
    // a firm or a declaration, and refuses files without balances.
    const period = await rezolvaImport(caller, wanted, { missing: unknownFirm, needs: 'balances' });
    const isMeant = meantBy(partener);
    const partners = (await owedByPartners(period, tip)).filter(({ name, cui }) => isMeant(`${name} ${cui}`));
    // Only a search by name that finds nobody gets a sentence of its own. Without a name, an empty
    // list goes on and gives totals of zero and no partners.
    if (partener && partners.length === 0) return nobodyOwes(period, tip, partener);
    // Nothing here sorts, so which partners survive the cut depends on the order in which
    // owedByPartners returns them.
    const shown = partners.slice(0, limita);
    // The first total covers all matching partners, the second only those listed. Balances of 500,
    // 300 and 200 with a limit of 2 give 1000, 800 and one partner omitted.
    return {
      ...headOf(period),
      tip:
        tip === 'clienti'
          ? 'creanțe de încasat de la clienți (sold final debitor)'
          : 'datorii de plătit către furnizori (sold final creditor)',
      total: num(partners.reduce((sum, { balance }) => sum + balance, 0)),
      total_top: num(shown.reduce((sum, { balance }) => sum + balance, 0)),
      parteneri: shown.map(({ name, cui, balance }) => ({ nume: name, cui, sold: num(balance) })),
      ...omittedOf('parteneri_omisi', partners.length - shown.length),
    };
  },
});
