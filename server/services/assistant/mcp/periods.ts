/*
 * Answers an assistant's questions about a firm's declared periods: how two compare, the VAT of
 * one, the money that came and went in one, and a summary of the firm. A tool's run settles which
 * period is meant for the caller, refuses or explains when the data cannot answer, then gathers
 * figures from the helpers and shapes them into an object with Romanian keys. A period can consist
 * of several imports: headings are taken from the first, while errors, partner names and journal
 * totals are gathered over all of them. Nothing is kept here between calls.
 */
import { lackOf } from '../../../../contract/fileContents.ts';
import { cuiCanonic, isSameFirm } from '../../../../contract/companyCodes.ts';
import { decodeXmlReferences } from '../../../../contract/xmlReferences.ts';
import { getDatabase } from '../../../config/database.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { counted } from '../../corelatii/texts.ts';
import { archiveOf, coverageStart } from '../../efactura/archiveKnowledge.ts';
import { firstFindings } from '../../analyses/findings.ts';
import { figuresOfPeriods, isChecked, latestPeriod, openBooks, periodsOf } from '../../books/index.ts';
import { connectedFirm, eInvoicesOnce } from './archive.ts';
import { standingOf, vatOf } from './figures.ts';
import {
  declarationOf,
  findingsOf,
  headOf,
  isNamed,
  requireAnswer,
  rezolvaImport,
  stillChecked,
  whereRead,
  type Wanted,
  unknownFirm,
} from './imports.ts';
import { bookedIn, movedIn, sumOfMoved, type Moved } from './payments.ts';
import {
  monthPattern,
  num,
  ofFirm,
  ofImport,
  omittedOf,
  oneOf,
  optional,
  text,
  tool,
  whole,
  type Caller,
} from './tool.ts';

/** What a firm's periods come to, in one call each. */

const classes = {
  1: 'Capitaluri',
  2: 'Imobilizări',
  3: 'Stocuri',
  4: 'Terți',
  5: 'Trezorerie',
} as const;

/**
 * Either side may be named by import id or by month, and both forms travel on as one Wanted per
 * side. Sides left unnamed are filled in by comparedPeriods, so run must cope with one or both
 * coming back undefined.
 */
export const comparatiePerioade = tool({
  name: 'comparatie_perioade',
  title: 'Comparație între două declarații (perioade)',
  description:
    'Compară două perioade ale aceleiași firme, implicit ultimele două: venituri, cheltuieli și profit, plus soldurile finale pe clase de conturi, fiecare cu diferența în lei și în procente. Folosește-l la „cum a mers luna aceasta față de cea trecută?” sau, cu luna_1 și luna_2, la „cum a fost septembrie față de aprilie?”.',
  fields: {
    ...ofFirm,
    import_id_1: optional(whole('Declarația veche (implicit: penultima)')),
    import_id_2: optional(whole('Declarația nouă (implicit: ultima)')),
    luna_1: optional(text('Luna veche, format YYYY-MM, în loc de import_id_1', monthPattern)),
    luna_2: optional(text('Luna nouă, format YYYY-MM, în loc de import_id_2', monthPattern)),
  },
  run: async ({ cui, import_id_1, import_id_2, luna_1, luna_2 }, caller) => {
    const [older, newer] = [
      { cui, import_id: import_id_1, luna: luna_1 },
      { cui, import_id: import_id_2, luna: luna_2 },
    ];
    const [before, after] = await comparedPeriods(caller, older, newer);
    // The newer side is undefined when the firm has no periods, the older one when nothing starts
    // before the newer. The message that names a period is used only if the caller picked the
    // newer side; otherwise the firm simply has too few declarations.
    if (!before || !after) {
      const needed = 'Firma are nevoie de cel puțin două declarații încărcate pentru comparație.';
      const first = `Nicio declarație încărcată nu este mai veche decât cea din ${after?.imports[0].perioada}.`;
      throw new Refusal(404, after && isNamed(newer) ? first : needed);
    }
    // Two different months can lie in one longer declaration: January and March of a quarterly one
    // resolve to the same period. Without this stop the answer would show a change of 0
    // everywhere, as if nothing had happened between them.
    if (before.imports[0].id === after.imports[0].id) {
      const { perioada } = before.imports[0];
      throw new Refusal(
        400,
        `Ambele luni sunt în aceeași declarație (${perioada}), deci nu pot fi comparate între ele.`,
      );
    }
    requireAnswer([before, after], 'ledger');
    // The results are taken in the order the periods were passed, older first. Balances are asked
    // for classes 1 to 5 only, since income and expenses come as revenue, expenses and result.
    const [old, recent] = await figuresOfPeriods([before, after], {
      balances: ['1', '2', '3', '4', '5'],
    });
    if (!old || !recent) throw new Error('Perioadele nu au putut fi citite.');
    // Debit minus credit, so a class that stands mostly on credit comes out negative: 200 debit
    // and 1,000 credit give -800.
    const balance = ({ balances }: typeof old, digit: keyof typeof balances) =>
      balances[digit].sfd - balances[digit].sfc;
    return {
      firma: after.imports[0].company_name,
      perioada_veche: before.imports[0].perioada,
      perioada_noua: after.imports[0].perioada,
      rulaje: {
        venituri: change(old.revenue, recent.revenue),
        cheltuieli: change(old.expenses, recent.expenses),
        profit: change(old.result, recent.result),
      },
      solduri_finale_pe_clase: (['1', '2', '3', '4', '5'] as const).map((digit) => ({
        clasa: `${digit} — ${classes[digit]}`,
        ...change(balance(old, digit), balance(recent, digit)),
      })),
      nota: 'Venituri/cheltuieli = rulajele claselor 7/6 din fiecare declarație, fără notele de închidere (lunile acoperite de fiecare); soldurile pe clase = debit − credit la final de perioadă.',
    };
  },
});

/** Those that are named; where only one is, the other is the latest, or the one before it. */
async function comparedPeriods(caller: Caller, older: Wanted, newer: Wanted) {
  const missing = 'Declarațiile nu există pentru acest utilizator.';
  const periods = await periodsOf(caller.userId, newer.cui);
  // Stays undefined for a firm without periods, which run turns into a refusal.
  const latest = latestPeriod(periods) ?? periods.at(-1);
  const after = isNamed(newer) ? await rezolvaImport(caller, newer, { missing }) : latest;
  const before = isNamed(older) ? await rezolvaImport(caller, older, { missing }) : undefined;
  // Naming only the older side and hitting the latest period would compare it with itself. In that
  // case it is treated as the newer side, and the one before it is looked up instead.
  const isLatest = !isNamed(newer) && before?.imports[0].id === after?.imports[0].id;
  // When both sides are named they are returned as given, even if they are the same period or
  // stand in reverse order; run catches the first case.
  if (before && !isLatest) return [before, after];
  // Relies on periods being sorted from oldest to newest, so that the last one starting earlier is
  // the nearest. With January, February and March, March gets February. The strict comparison
  // keeps the period itself out.
  return [after && periods.findLast(({ firstDay }) => firstDay < after.firstDay), after];
}

/**
 * Dividing by the absolute old value makes the percentage follow the direction of the change below
 * zero too: from -200 to -100 is a delta of 100 and 50 percent. The zero test uses num(old), the
 * figure shown, so no percentage stands beside an old value of 0.
 */
function change(old: number, recent: number) {
  return {
    vechi: num(old),
    nou: num(recent),
    delta: num(recent - old),
    delta_pct: num(old) === 0 ? null : num(((recent - old) / Math.abs(old)) * 100),
  };
}

export const tvaSumar = tool({
  name: 'tva_sumar',
  title: 'Situația TVA a unei declarații',
  description:
    'Situația TVA dintr-o declarație SAF-T: TVA colectată (4427) și deductibilă (4426) din rulaje, TVA neexigibilă (4428), estimarea TVA de plată sau de recuperat alături de soldurile conturilor 4423 și 4424, plus bazele și TVA pe codurile de taxă ale facturilor. Folosește-l la „cât TVA avem de plată luna asta?”.',
  fields: ofImport,
  run: async (wanted, caller) => {
    const period = await rezolvaImport(caller, wanted, { needs: 'ledger' });
    return { ...headOf(period), ...(await vatOf(period)) };
  },
});

/**
 * Two sources meet here: the payments, split by month, account and partner, and the journal's
 * totals, which are added only where the payments fall short of them. The tip field limits just
 * the partner lists; months and accounts keep both directions.
 */
export const platiIncasari = tool({
  name: 'plati_incasari',
  title: 'Încasări și plăți (trezorerie)',
  description:
    'Încasările și plățile dintr-o declarație SAF-T: toți banii intrați și ieșiți, iar din secțiunea Payments, pe luni, pe conturi de trezorerie (bancă sau casă) și pe partenerii cu cele mai mari sume. Folosește-l la „cât am încasat prin bancă în martie?” și „cui am plătit cel mai mult?”; cine a cumpărat sau a vândut cel mai mult spune analiza_produse. Banii mutați între propriile conturi nu sunt încasări sau plăți ale lunii.',
  fields: {
    ...ofImport,
    tip: optional(oneOf('Doar încasări sau doar plăți (implicit ambele)', ['incasari', 'plati'])),
  },
  run: async ({ tip, ...wanted }, caller) => {
    const period = await rezolvaImport(caller, wanted, { needs: 'documents' });
    const moved = await movedIn(period);
    const booked = await bookedIn(period);
    // Null means there are no payments at all. If the journal moved nothing either, the answer is
    // a plain sentence; otherwise the journal's totals are given alone.
    if (!moved) {
      const noPayments = 'Declarația nu conține secțiunea Payments (plăți/încasări).';
      if (booked.in + booked.out === 0) return `${noPayments}${whereRead([period])}`;
      return { ...headOf(period), ...allMoney(booked), nota: `${noPayments} ${ofAllMoney}` };
    }
    // Summed from the months and not from the accounts, because transfers written with both their
    // lines are counted on accounts but left out of months: 500 moved between two own accounts
    // would add 500 to each direction. A gap below 1 is ignored, so 1,000.40 booked against
    // 1,000.00 paid does not count as a part.
    const paid = sumOfMoved([...moved.months.values()]);
    // Many programs write as payments only what settles an invoice.
    const isPart = booked.in - paid.in >= 1 || booked.out - paid.out >= 1;
    // Ordered by turnover in both directions, so 100 in and 900 out comes before 600 in and 0 out.
    // The cut to twelve accounts below depends on this order.
    const accounts = [...moved.accounts].sort(([, a], [, b]) => b.in + b.out - a.in - a.out);
    const { cui } = period.imports[0];
    const largest = async (kind: 'customers' | 'suppliers', name: string) => {
      // A partner's name may be known in only one import of the period, so the maps are searched
      // in turn and the first hit wins; the bare code is shown where none has it.
      const names = await Promise.all(period.imports.map(({ id }) => openBooks(id)[kind].names()));
      // Wages and taxes carry the company's own code.
      const partners = [...moved[kind]]
        .filter(([partner]) => !isSameFirm(partner, cui))
        .sort(([, a], [, b]) => b - a);
      // Sums are net of what was given back, so 900 received and 300 returned ranks as 600. The
      // omitted count is taken after the firm's own code is filtered out, and can be negative: 7
      // partners pass -3.
      return {
        [name]: partners.slice(0, 10).map(([partner, sum]) => ({
          partener: decodeXmlReferences(names.find((own) => own.has(partner))?.get(partner) ?? partner),
          suma: num(sum),
        })),
        ...omittedOf(`${kind === 'customers' ? 'clienti' : 'furnizori'}_omisi`, partners.length - 10),
      };
    };
    // Spreading false adds no keys, which is how the optional parts drop out. With tip unset both
    // partner lists are built; with it set, the other list's names are not even read.
    return {
      ...headOf(period),
      ...(isPart && allMoney(booked)),
      pe_luni: [...moved.months]
        .sort(([a], [b]) => (a < b ? -1 : 1))
        .map(([luna, sums]) => ({ luna, incasari: num(sums.in), plati: num(sums.out) })),
      pe_conturi_trezorerie: accounts
        .slice(0, 12)
        .map(([cont, sums]) => ({ cont, incasari: num(sums.in), plati: num(sums.out) })),
      ...omittedOf('conturi_omise', accounts.length - 12),
      ...(isPart && {
        nota: `Lunile, conturile și partenerii cuprind doar secțiunea Payments, din care lipsesc de obicei vânzările cu bon fiscal, salariile și taxele. ${ofAllMoney}`,
      }),
      ...(moved.unbooked > 0 && {
        avertisment: `Din totalurile pe conturi ${moved.unbooked === 1 ? 'lipsește o plată sau încasare care nu are' : `lipsesc ${counted(moved.unbooked, 'plată sau încasare', 'plăți și încasări')} care nu au`} notă contabilă în jurnal.`,
      }),
      ...(tip !== 'plati' && (await largest('customers', 'top_clienti_dupa_incasari'))),
      ...(tip !== 'incasari' && (await largest('suppliers', 'top_furnizori_dupa_plati'))),
    };
  },
});

const allMoney = (booked: Moved) => ({ toti_banii: { incasari: num(booked.in), plati: num(booked.out) } });

/**
 * Explains the toti_banii key, so it should go out only together with allMoney.
 */
const ofAllMoney =
  'În toti_banii este tot ce a intrat în bănci și casă și a ieșit din ele, după jurnal, fără mutările dintre conturile proprii; pe un singur cont o spune fisa_cont.';

export const sumarFirma = tool({
  name: 'sumar_firma',
  title: 'Sumarul unei firme (dashboard)',
  description:
    'Privire de ansamblu asupra unei firme a utilizatorului, într-un singur apel: toate lunile declarate, cu import_id-ul fiecăreia, primele erori ale ultimei declarații, venituri, cheltuieli și profit, banii din bănci și casă, cele mai mari creanțe și datorii și numărul facturilor din e-Factura. Punctul de pornire potrivit la „cum stă firma X?” și „ce profit avem?”, înainte de întrebări de detaliu. Veniturile, cheltuielile și profitul din „rulaje” sunt doar ale ultimei declarații; „rezultat_an” are cifra de afaceri, veniturile, cheltuielile și profitul de la începutul anului (sub zero: pierdere), pentru „ce cifră de afaceri avem anul acesta?” și „ce profit avem anul acesta?”.',
  fields: ofFirm,
  run: async ({ cui }, caller) => {
    const latest = await rezolvaImport(caller, { cui }, { missing: unknownFirm });
    const periods = await periodsOf(caller.userId, cui);
    // Filled import by import, since the limit depends on what is already found: if the first
    // gives 2 errors, the next is asked for 1.
    const errors = [];
    for (const { id } of latest.imports) {
      errors.push(...(await firstFindings(id, { status: 'eroare', most: 3 - errors.length })));
    }
    const lack = lackOf(latest.imports[0], 'ledger');
    // The two parameters fill the question marks inside the condition handed to eInvoicesOnce, in
    // that order. A direction without invoices yields no row, which count below turns into 0.
    const sent = await getDatabase().all<{ directie: string; total: number }>(
      `SELECT directie, COUNT(*) AS total
       FROM ${eInvoicesOnce("user_id = ? AND cif = ? AND directie IN ('emisa', 'primita')")} GROUP BY directie`,
      [caller.userId, cuiCanonic(cui)],
    );
    const connected = await connectedFirm(caller.userId, cui);
    const archive = connected && archiveOf(connected);
    // Stored invoices are enough on their own, so a firm whose connection is not enabled still
    // gets its counts.
    const isConnected = connected?.enabled === 1 || archive !== null || sent.length > 0;
    const count = (directie: string) => Number(sent.find((one) => one.directie === directie)?.total ?? 0);
    // The declarations are listed in reverse on a copy, or the latest alone if the list is empty.
    // Errors are shown only once all imports of the latest period are checked, because an empty
    // list before that would read as no errors. Where lack is set it replaces the figures, and
    // standingOf is not called.
    return {
      firma: latest.imports[0].company_name,
      cui: cui.trim(),
      declaratii_recente: (periods.length > 0 ? periods.toReversed() : [latest]).map((period) => ({
        ...declarationOf(period),
        ...findingsOf(period),
      })),
      ultima_declaratie: {
        perioada: latest.imports[0].perioada,
        primele_erori: latest.imports.every(isChecked)
          ? errors.map(({ cod_regula, regula }) => `${cod_regula}: ${regula}`)
          : stillChecked,
        ...(lack ? { fara_cifre: lack } : await standingOf(latest)),
      },
      efactura: !isConnected
        ? 'neconectată'
        : archive || sent.length > 0
          ? {
              facturi_emise: count('emisa'),
              facturi_primite: count('primita'),
              ...(archive && { arhiva_cuprinde_facturi_din: coverageStart(archive) }),
            }
          : 'conectată, dar încă nesincronizată',
      urmatorii_pasi:
        'Detalii: verificari_firma, tva_sumar, vechime_creante, analiza_produse, reconciliere_spv_saft.',
    };
  },
});
