/*
 * Answers an assistant's questions about Romanian companies in general, drawing on three sources:
 * live ANAF queries, the ONRC register and the local table of financial statements. Each exported
 * tool declares its input fields and a run function, which returns a plain value or a sentence, or
 * throws a Refusal whose message the assistant gets to read. Being public, the tools skip the
 * check of the key's own firm, so a typed CUI or county arrives raw and is normalised by the
 * helpers at the end. Those helpers also separate "no such firm" from "the source is empty or does
 * not answer", a difference the replies are careful to keep.
 */
import { isDate } from '../../../../contract/calendar.ts';
import { typedCui } from '../../../../contract/companyCodes.ts';
import { counties } from '../../../../contract/counties.ts';
import { plainText } from '../../../../contract/searchText.ts';
import { leadersOf } from '../../../../contract/tradeRegister.ts';
import { OutsideError } from '../../../base/outside/httpClient.ts';
import { callerGone, noteFailure } from '../../../base/outside/outsideService.ts';
import { getDatabase, type Value } from '../../../config/database.ts';
import { currentYear, romanianDate, withShownDays } from '../../../utils/clock.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { buildAnafBlock, queryAnaf } from '../../registries/anafApi.ts';
import {
  calculateAltmanZScore,
  evaluateFinancialRisk,
  extractIndicators,
  getBilantMultiYear,
} from '../../registries/bilantApi.ts';
import { getFirmaByCui, searchAsTyped } from '../../registries/onrcDb.ts';
import { searchStatements, statementsOf } from '../../registries/situatii/search.ts';
import { listed, oneOf, optional, text, tool, whole } from './tool.ts';

/** What anybody may know of any Romanian company: these tools answer whatever firm the key belongs to. */

const anyFirm = { cui: text('CUI-ul firmei (cu sau fără prefixul RO)') };

/**
 * Looks up one CUI at ANAF as of a day, today unless told otherwise. Today's question may be
 * answered from last known data, which is then dated and accompanied by a warning; a past day is
 * asked with no fallback, since data of another day would not answer it.
 */
export const verificaCui = tool({
  name: 'verifica_cui',
  title: 'Verificare CUI la ANAF',
  isPublic: true,
  description:
    'Verifică la ANAF orice CUI din România, fără ca firma să fie în aplicație: denumire, starea înregistrării, plătitor de TVA (cu data înregistrării sau a anulării), TVA la încasare, split TVA, contribuabil inactiv, RO e-Factura, IBAN și organul fiscal. Cu „data” întoarce starea de la acea dată, de exemplu data unei facturi, când contează deductibilitatea TVA sau taxarea inversă. Atenție: „adresa” este domiciliul fiscal știut de ANAF; sediul social este în sediu_social, iar sediul de la Registrul Comerțului îl dă onrc_firma. Când ANAF nu răspunde, întoarce ultimele date știute: data_interogare spune din ce zi sunt.',
  fields: {
    cui: text('CUI-ul de verificat (cu sau fără prefixul RO)'),
    data: optional(
      text('Data la care se cere starea, format AAAA-LL-ZZ (implicit: azi). Ex. data facturii.'),
    ),
  },
  run: async ({ cui: sent, data = '' }) => {
    const cui = codeOf(sent);
    const today = romanianDate();
    // Blank text counts as left out, so an empty or all-space date means today.
    const day = data.trim() || today;
    // The form is checked before the comparison below, which compares text: that gives the order
    // of days only when both sides are written year-month-day. Without it a stray word could be
    // refused as a day in the future.
    if (!isDate(day)) throw new Refusal(400, 'Data trebuie să fie în formatul AAAA-LL-ZZ (ex. 2026-03-15).');
    if (day > today) throw new Refusal(400, 'Data nu poate fi în viitor.');
    const isPast = day !== today;
    // Only an OutsideError becomes the 502 refusal. Anything else is rethrown unchanged, so that
    // tool() treats it as an unexpected error and does not blame ANAF for it.
    const { found, _days } = await queryAnaf([cui], day, { noFallback: isPast }).catch((error: unknown) => {
      if (!(error instanceof OutsideError)) throw error;
      throw new Refusal(
        502,
        isPast
          ? 'Serviciul ANAF nu răspunde momentan (starea la o dată din trecut se cere doar live). Încearcă mai târziu.'
          : 'Serviciul ANAF nu răspunde momentan. Încearcă mai târziu.',
      );
    });
    const [entry] = found;
    // The days are keyed by number while the code is text, hence the conversion. A value here
    // means that the answer is an older one, kept from that day.
    const lastKnown = _days?.[Number(cui)];
    // Not found may itself rest on old data. The refusal then opens by saying that ANAF is silent
    // and from which day the answer comes, so it is not taken for today's state.
    if (!entry) {
      const silence = lastKnown ? `ANAF nu răspunde; la ${withShownDays(lastKnown)}, ` : '';
      throw new Refusal(404, `${silence}CUI ${cui} nu a fost găsit la ANAF.`);
    }
    // The day reported is that of the data, not that of the question: with a fallback it is the
    // last known day. The block is told the day only for a question about the past.
    return {
      data_interogare: lastKnown ?? day,
      ...(lastKnown && {
        avertisment: `ANAF nu răspunde; datele sunt cele din ${withShownDays(lastKnown)}.`,
      }),
      ...buildAnafBlock(entry, isPast ? day : undefined),
    };
  },
});

/**
 * Reads the statements year by year, turns each into indicators and computes both scores from that
 * same list. Years that gave no answer are kept apart from years without a statement, because
 * silence proves nothing about the firm.
 */
export const dateFinanciareAnaf = tool({
  name: 'date_financiare_anaf',
  title: 'Date financiare din bilanțurile publice ANAF',
  isPublic: true,
  description:
    'Indicatorii din bilanțurile depuse la ANAF de orice firmă din România, ceruți live, pe mai mulți ani: cifra de afaceri, venituri, cheltuieli, profit sau pierdere, salariați, active, datorii, capitaluri, plus un scor de risc financiar și scorul Altman Z. Folosește-l la „e solvabil partenerul acesta?”. Durează câteva secunde pentru fiecare an cerut; pentru un răspuns imediat, fără scoruri, folosește situatii_financiare_firma.',
  fields: {
    ...anyFirm,
    an_start: optional(whole('Primul an (implicit: acum 4 ani)', 2014)),
    an_sfarsit: optional(whole('Ultimul an (implicit: anul trecut)')),
  },
  run: async ({ cui: sent, an_start, an_sfarsit }) => {
    const cui = codeOf(sent);
    // The current year is never asked for; the latest one possible is the year before it.
    const latest = currentYear() - 1;
    // A later year is brought down to the latest one, and 0 counts as not given.
    const end = Math.min(an_sfarsit || latest, latest);
    // The largest of three bounds wins: the year asked for (or four before the end), 2014, and
    // seven before the end, which limits a call to eight years. Asked for 2014 to 2024, it reads
    // 2017 to 2024; with only an end of 2024, it reads 2020 to 2024.
    const start = Math.max(an_start ?? end - 4, 2014, end - 7);
    const { years, aniFaraRaspuns: silent } = await getBilantMultiYear(cui, start, end);
    // This has to come before the 404 below: with no year found and some unanswered, saying that
    // the firm has no statements would be a guess.
    if (years.length === 0 && silent.length > 0) {
      throw new Refusal(
        502,
        `Serviciul de bilanțuri ANAF nu a răspuns pentru ${silent.join(', ')}, deci nu se știe dacă firma a depus bilanțuri. Încearcă mai târziu.`,
      );
    }
    if (years.length === 0) {
      throw new Refusal(
        404,
        `Nu există bilanțuri publice pentru CUI ${cui} în ${start}–${end} (firma poate fi nou-înființată sau nu a depus).`,
      );
    }
    const indicators = years.map(extractIndicators);
    // A partial answer is still given. The years that did not answer are listed beside it, so that
    // a gap is not read as a missing statement.
    return {
      cui,
      ani: `${start}–${end}`,
      indicatori_pe_ani: indicators,
      risc_financiar: evaluateFinancialRisk(indicators),
      altman_z: calculateAltmanZScore(indicators),
      ...(silent.length > 0 && { ani_fara_raspuns: silent }),
    };
  },
});

/**
 * Gives one firm's sheet from the register, with long lists cut and the number left out stated.
 */
export const onrcFirma = tool({
  name: 'onrc_firma',
  title: 'Starea firmei la Registrul Comerțului (ONRC)',
  isPublic: true,
  description:
    'Fișa oricărei firme la Registrul Comerțului, după CUI: starea oficială (în funcțiune, dizolvare, radiere, insolvență și altele), toate stările înscrise, sediul, data înmatriculării, reprezentanții legali (administratorii) și codurile CAEN autorizate; stare_negativa semnalează o problemă. Folosește-l la „cine e administratorul?”, „e în insolvență?”, „ce activitate are voie să facă?”.',
  fields: anyFirm,
  run: async ({ cui }) => {
    const sheet = await fromRegister('onrc_firma', () => getFirmaByCui(cui));
    // Thrown outside fromRegister, which would otherwise turn this 404 into "register
    // unavailable".
    if (!sheet) throw new Refusal(404, `CUI ${cui} nu există în baza ONRC.`);
    const { current, history, stari, is_active, has_negative_status } = sheet;
    // States without a name are dropped: flatMap removes the empty array put in their place. Of 25
    // representatives, 20 are shown and reprezentanti_omisi says 5. The count of moves is one less
    // than the entries of the history, so three entries make two moves, and an empty history gives
    // 0 rather than -1.
    return {
      ...(sheet.data_export && { sursa: `date ONRC din ${sheet.data_export}` }),
      denumire: current.denumire,
      cui: current.cui,
      nr_inmatriculare: current.cod_inmatriculare,
      data_inmatriculare: current.data_inmatriculare,
      stare_oficiala: current.stare,
      activa: is_active,
      stare_negativa: has_negative_status,
      stari: stari.flatMap(({ denumire }) => denumire || []),
      adresa: current.adresa_completa,
      ...listed(
        'reprezentanti_legali',
        leadersOf(sheet).map(({ persoana_imputernicita: nume, calitate }) => ({ nume, calitate })),
        20,
        'reprezentanti_omisi',
      ),
      ...listed(
        'caen_autorizat',
        sheet.caen.map(({ cod_caen: cod, denumire_caen: denumire }) => ({ cod, denumire })),
        30,
        'caen_omise',
      ),
      mutari_sediu_intre_judete: Math.max(0, history.length - 1),
    };
  },
});

/**
 * Finds firms by name or code. The county is applied here, on the rows already read, and not in
 * the search itself.
 */
export const onrcCautare = tool({
  name: 'onrc_cautare',
  title: 'Căutare firme la ONRC după nume',
  isPublic: true,
  description:
    'Caută la Registrul Comerțului după denumire sau CUI și întoarce denumirea, CUI-ul, județul, localitatea și starea. Folosește-l când utilizatorul știe numele unei firme din afara contului, dar nu și CUI-ul; continuă apoi cu onrc_firma, date_financiare_anaf sau verifica_cui pe CUI-ul găsit.',
  fields: {
    nume: text('Denumirea (sau o parte din ea) ori CUI-ul', { minLength: 2 }),
    judet: optional(text('Filtru județ (opțional)')),
    limita: optional(whole('Câte rezultate (implicit 10)', 1, 50)),
  },
  run: async ({ nume, judet = '', limita = 10 }) => {
    const county = folded(judet);
    const found = await fromRegister('onrc_cautare', () =>
      // A name may be common all over the country: the county's firms stand somewhere among them.
      searchAsTyped({ q: nume, limit: county ? 200 : limita }),
    );
    // Without a county the filter text is empty, which every text includes, so all rows stay, even
    // those with no county. With one, part of its name is enough: "clu" keeps the firms of Cluj.
    // The cut comes after the filter, otherwise matches further down would be lost.
    const firms = found.filter(({ adr_judet }) => folded(adr_judet ?? '').includes(county)).slice(0, limita);
    if (firms.length === 0) return 'Nicio firmă găsită.';
    return firms.map((firm) => ({
      denumire: firm.denumire,
      ...(firm.fosta_denumire && { fosta_denumire: firm.fosta_denumire }),
      cui: firm.cui,
      judet: firm.adr_judet,
      localitate: firm.adr_localitate,
      stare: firm.stare,
      data_inmatriculare: firm.data_inmatriculare,
    }));
  },
});

/**
 * Has to stand above the tools that use it, because their descriptions are built while the module
 * loads.
 */
const ownStatements = 'din baza proprie de situații financiare publice (ultimii 5 ani)';

/**
 * Ranks the firms of one year, largest first, by the chosen indicator. The typed filters are
 * normalised before the search, and an empty result is explained by nobodyIn.
 */
export const topFirme = tool({
  name: 'top_firme',
  title: 'Top firme după indicatori financiari',
  isPublic: true,
  description: `Clasament de firme ${ownStatements}, filtrat după cod CAEN, județ, tipul entității și praguri financiare. Nu întreabă ANAF live, deci răspunde imediat. Exemple: „cele mai mari firme de software din Cluj în 2024”, „firme cu peste 500 de salariați din Timiș”, „cele mai profitabile firme din Iași”. Valorile sunt în lei.`,
  fields: {
    an: whole('Anul situației financiare (ex. 2024)'),
    caen: optional(text('Cod CAEN exact (ex. 6201 pentru software)')),
    judet: optional(text('Județul (ex. Cluj, Timiș, București)')),
    tip: optional(
      oneOf('Tipul entității (implicit toate)', [
        'comercial',
        'ong',
        'banca',
        'asigurari',
        'ifn',
        'pensii',
        'broker',
        'sif',
      ]),
    ),
    denumire: optional(text('Filtru: denumirea conține acest text')),
    min_cifra_afaceri: optional(whole('Cifra de afaceri minimă (lei)')),
    min_salariati: optional(whole('Număr minim de salariați')),
    ordonare: optional(
      oneOf('Criteriul de ordonare (implicit cifra_afaceri)', [
        'cifra_afaceri',
        'profit_net',
        'nr_salariati',
        'venituri_totale',
        'capitaluri',
      ]),
    ),
    limita: optional(whole('Câte firme (implicit 20)', 1, 100)),
  },
  run: async ({ an, ordonare = 'cifra_afaceri', limita = 20, ...filter }) => {
    // A minimum of 0 is passed as null, the same as no minimum.
    const { rezultate } = await searchStatements({
      an,
      order: ordonare,
      dir: 'DESC',
      limit: limita,
      q: filter.denumire,
      caen: activityOf(filter.caen),
      judet: countyOf(filter.judet),
      tip: filter.tip,
      minTurnover: filter.min_cifra_afaceri || null,
      minStaff: filter.min_salariati || null,
    });
    if (rezultate.length === 0) return nobodyIn(an);
    return {
      an,
      ordonat_dupa: ordonare,
      rezultate: rezultate.map(({ nr_salariati, capitaluri, ...firm }) => ({
        denumire: firm.denumire,
        cui: firm.cui,
        judet: firm.judet,
        caen: firm.caen,
        tip: firm.tip,
        cifra_afaceri: firm.cifra_afaceri,
        venituri_totale: firm.venituri_totale,
        profit_net: firm.profit_net,
        salariati: nr_salariati,
        capitaluri,
      })),
    };
  },
});

/**
 * Gives every year the local statements hold for one firm, without asking ANAF.
 */
export const situatiiFinanciareFirma = tool({
  name: 'situatii_financiare_firma',
  title: 'Situațiile financiare ale unei firme (5 ani, local)',
  isPublic: true,
  description: `Situațiile financiare ale oricărei firme din România, an de an, ${ownStatements}: cifra de afaceri, venituri, cheltuieli, profit net, active, datorii, capitaluri și salariați. Răspunde imediat, fără interogare live. Folosește-l la „ce cifră de afaceri a avut concurentul X în ultimii ani?”; pentru risc și solvabilitate folosește date_financiare_anaf, care întreabă ANAF live, iar pentru lunile unei firme a utilizatorului comparatie_perioade.`,
  fields: anyFirm,
  run: async ({ cui: sent }) => {
    const cui = codeOf(sent);
    const { denumire, ani } = await statementsOf(cui);
    if (ani.length === 0) {
      // Looked up only when the firm has no rows: an empty database says nothing about the firm,
      // so it is a 503 and not a 404.
      if (!(await statementYears())) throw new Refusal(503, noStatements);
      throw new Refusal(
        404,
        `Nu există situații financiare pentru CUI ${cui} în baza locală (firmă nou-înființată sau fără bilanț depus).`,
      );
    }
    return { cui, denumire, judet: ani[0]?.judet ?? null, ani };
  },
});

/**
 * Adds up a sector in one year with a single query, whose conditions depend on the filters given.
 */
export const statisticaSector = tool({
  name: 'statistica_sector',
  title: 'Statistici agregate pe sector (CAEN/județ)',
  isPublic: true,
  description: `Totaluri pe un sector într-un an, ${ownStatements}: numărul firmelor, cifra de afaceri totală și medie, profitul total și numărul de salariați, filtrate după cod CAEN, județ și tipul entității. Exemple: „câte firme cu CAEN 6201 sunt în Cluj și ce cifră de afaceri au împreună?”, „câți salariați are comerțul cu amănuntul din Iași?”. Valorile sunt în lei.`,
  fields: {
    an: whole('Anul (ex. 2024)'),
    caen: optional(text('Cod CAEN exact')),
    judet: optional(text('Județul')),
    tip: optional(text('Tipul entității (ex. comercial, ong)')),
  },
  run: async ({ an, caen, judet, tip }) => {
    // The condition texts are fixed here and what was typed travels only as a bound value.
    // Undefined marks a filter not asked for; activityOf says null for that, so it is converted.
    const asked: [condition: string, value: Value | undefined][] = [
      ['an = ?', an],
      ['caen = ?', activityOf(caen) ?? undefined],
      ['judet = ?', countyOf(judet)],
      ['tip = ?', tip || undefined],
    ];
    // The year is required, so at least one condition remains and the WHERE clause is never empty.
    // Texts and values are both taken from this list, which keeps each placeholder in step with
    // its value.
    const conditions = asked.filter(([, value]) => value !== undefined);
    const sums = await getDatabase().get<
      Record<'firms' | 'turnover' | 'average' | 'profit' | 'staff', number>
    >(
      `SELECT COUNT(*) AS firms, SUM(cifra_afaceri) AS turnover, AVG(cifra_afaceri) AS average,
         SUM(profit_net) AS profit, SUM(nr_salariati) AS staff
       FROM sf_situatii WHERE ${conditions.map(([condition]) => condition).join(' AND ')}`,
      conditions.map(([, value]) => value ?? null),
    );
    // An aggregate without grouping gives a row even when nothing matches, so the count is what
    // tells an empty sector.
    if (!sums?.firms) return nobodyIn(an);
    // SUM and AVG skip NULLs, so the average covers the firms with a known turnover, which may be
    // fewer than numar_firme. A sum with no known values is NULL and becomes 0.
    return {
      an,
      caen: caen || 'toate',
      judet: judet || 'toate',
      tip: tip || 'toate',
      numar_firme: Number(sums.firms),
      cifra_afaceri_totala: Math.round(Number(sums.turnover)),
      cifra_afaceri_medie: Math.round(Number(sums.average)),
      profit_net_total: Math.round(Number(sums.profit)),
      salariati_total: Number(sums.staff),
    };
  },
});

/**
 * May stand below the tools, unlike ownStatements, because it is read only when one of them runs.
 */
const noStatements = 'Baza de situații financiare este goală, deci nu se știe nimic despre firme.';

/** Null while the database of statements is empty. */
async function statementYears(): Promise<{ first: number; last: number } | null> {
  // On an empty table MIN and MAX still give a row, with both values null.
  const known = await getDatabase().get<{ first: number | null; last: number | null }>(
    'SELECT MIN(an) AS first, MAX(an) AS last FROM sf_situatii',
  );
  const { first, last } = known ?? {};
  return first && last ? { first, last } : null;
}

/** The statements of a year are published in the summer after it. */
async function nobodyIn(year: number): Promise<string> {
  const years = await statementYears();
  if (!years) return noStatements;
  const { first, last } = years;
  // With statements from 2020 to 2024, a question about 2025 is told that the year is not known,
  // while one about 2022 is told that no firm meets the criteria.
  return year < first || year > last
    ? `Nu se știe: baza cuprinde situațiile financiare din ${first}–${last}, nu și pe cele din ${year}.`
    : 'Nicio firmă pentru aceste criterii.';
}

/**
 * Needed by tools that work with the code itself, since a public tool gets the CUI as it was
 * typed. An unreadable one is refused before any source is asked.
 */
function codeOf(sent: string): string {
  const cui = typedCui(sent);
  if (cui === null) throw new Refusal(400, 'CUI invalid.');
  return cui;
}

/** "62.01" is 6201; 0111 is stored as 111. */
function activityOf(caen: string | undefined): number | null {
  const digits = (caen ?? '').replace(/\D/g, '');
  // No digits gives null, meaning no filter. Number('') would be 0 and would look for an activity
  // with that code.
  return digits === '' ? null : Number(digits);
}

/**
 * Runs a read of the register and turns its failure into a refusal the assistant can pass on.
 * Whatever the read throws is treated as the register being unavailable, so refusals of another
 * kind belong after it.
 */
async function fromRegister<T>(name: string, read: () => Promise<T>): Promise<T> {
  try {
    // The await matters: returning the bare promise would let its rejection pass by the catch.
    return await read();
  } catch (error) {
    // Whoever left before his turn came is no failure.
    if (callerGone()?.aborted) throw error;
    // Noted here because tool() answers a Refusal without logging it, so the real cause would be
    // lost.
    noteFailure(`[MCP ${name}]`, error);
    throw new Refusal(503, 'Baza ONRC este momentan indisponibilă. Încearcă mai târziu.');
  }
}

/** As the statements name it. */
function countyOf(typed = ''): string | undefined {
  const wanted = folded(typed);
  // Undefined means no filter by county.
  if (wanted === '') return undefined;
  const county = counties.find((name) => folded(name) === wanted);
  // An unknown county is refused, because searching for it would find nothing and read as "no such
  // firms there".
  if (!county) throw new Refusal(400, `Județul „${typed.trim()}” nu există.`);
  // The listed spelling is returned, not the typed one, since the statistics compare the column
  // for equality: "jud. timis" comes out as "Timiș".
  return county;
}

/** Counties as users type them: "jud. timis" is "Timiș". */
function folded(name: string): string {
  // The prefixes are written in lower case and without diacritics, so they are removed after
  // plainText. Trimming comes first because the pattern matches only at the very start.
  return plainText(name.trim()).replace(/^(judetul|jud\.|municipiul)\s*/, '');
}
