import type { AnafEntry } from '../../contract/anaf.ts';
import type { BilantYear } from '../../contract/bilant.ts';
import { currentYear } from '../../server/utils/clock.ts';
import { type Firm, firms, registeredName, registrationNumber } from '../fixtures/firms.ts';
import { startPeer, type Answer, type Asked } from './peer.ts';

/** A company as the tax authority knows it: more than its name and code is told where it matters. */
export interface AnafFirm extends Pick<Firm, 'name' | 'code'>, Partial<Omit<Firm, 'name' | 'code'>> {
  /** Registrations for VAT before the one of `vat`, the newest first. */
  vatBefore?: { from: string; to: string }[];
  /** Has left cash VAT. */
  cashVatUntil?: string;
  /** In the register of inactive taxpayers; on the day itself unless told otherwise. */
  inactivePublished?: string;
  /** Has suspended its activity since. */
  suspendedFrom?: string;
  /** Filed statements: the figures I1, I2, … of each year. Believable ones unless told otherwise. */
  filed?: Record<number, number[]>;
}

/** The tax authority: who pays VAT, as of any date, and the statements that companies have filed. */
export async function startAnaf(known: AnafFirm[] = firms, port?: number) {
  const peer = await startPeer(
    { 'POST /api/PlatitorTvaRest/v9/tva': vatPayers, 'GET /bilant': statements },
    port,
  );
  /** `leftOut` are codes of which it says nothing, as an unfinished answer does; `answer` is sent in place of a true one. */
  const anaf = Object.assign(peer, { firms: known, leftOut: [] as string[], answer: null as object | null });
  return anaf;

  function firmOf(cui: number): AnafFirm | undefined {
    return anaf.firms.find(({ code }) => Number(code) === cui);
  }

  function vatPayers({ body }: Asked): Answer {
    const asked = JSON.parse(body) as { cui: number; data: string }[];
    if (anaf.answer) return { json: anaf.answer };
    if (asked.length > 100) return { status: 400, text: 'Maxim 100 de CUI-uri' };
    const told = asked.filter(({ cui }) => !anaf.leftOut.includes(String(cui)));
    const answers = told.map(({ cui, data }) => {
      const firm = firmOf(cui);
      return firm ? entryOf(firm, data) : cui;
    });
    return {
      json: {
        cod: 200,
        message: 'SUCCESS',
        found: answers.filter((answer) => typeof answer === 'object'),
        notFound: answers.filter((answer) => typeof answer === 'number'),
      },
    };
  }

  function statements({ query }: Asked): Answer {
    const [an, cui] = [Number(query.get('an')), Number(query.get('cui'))];
    const firm = firmOf(cui);
    const figures = firm ? (firm.filed ? firm.filed[an] : believable(firm, an)) : [];
    const year: BilantYear = {
      an,
      cui,
      deni: firm ? registeredName(firm) : '',
      caen: Number(firm?.caen?.[0] ?? 0),
      den_caen: '',
      i: (figures ?? []).map((value, index) => ({ indicator: `I${index + 1}`, val_indicator: value })),
    };
    return { json: year };
  }
}

function entryOf(firm: AnafFirm, date: string): AnafEntry {
  const covers = (from?: string, to?: string) => !!from && from <= date && (!to || to > date);
  const {
    since = '2010-01-15',
    vat,
    vatBefore = [],
    inactiveFrom = '',
    cashVatFrom = '',
    cashVatUntil = '',
    struckOff,
    at,
  } = firm;
  const vatPeriods = [...(vat ? [vat] : []), ...vatBefore];
  const county = at?.judet.toUpperCase() ?? '';
  const street = at ? `STR. ${at.strada}, NR.${at.nr}` : '';
  return {
    date_generale: {
      cui: Number(firm.code),
      denumire: registeredName(firm),
      adresa: at ? `JUD. ${county}, ${at.localitate}, ${street}`.toUpperCase() : '',
      nrRegCom: at ? registrationNumber(firm, { since, at }) : '',
      telefon: '',
      codPostal: '',
      cod_CAEN: firm.caen?.[0] ?? '',
      data_inregistrare: since,
      stare_inregistrare: struckOff
        ? `RADIERE din data ${struckOff}`
        : firm.suspendedFrom
          ? `SUSPENDARE ACTIVITATE din data ${firm.suspendedFrom}`
          : `INREGISTRAT din data ${since}`,
      forma_juridica: 'SOCIETATE COMERCIALĂ CU RĂSPUNDERE LIMITATĂ',
      forma_organizare: 'PERSOANA JURIDICA',
      forma_de_proprietate: 'PROPR.PRIVATA-CAPITAL PRIVAT AUTOHTON',
      organFiscalCompetent: at ? `Administraţia Judeţeană a Finanţelor Publice ${at.judet}` : '',
      iban: '',
      act: '',
      statusRO_e_Factura: false,
    },
    inregistrare_scop_Tva: {
      scpTVA: vatPeriods.some(({ from, to }) => covers(from, to)),
      perioade_TVA: vatPeriods.map(({ from, to = '' }) => ({
        data_inceput_ScpTVA: from,
        data_sfarsit_ScpTVA: to,
        mesaj_ScpTVA: to && 'Anulare la cererea persoanei impozabile',
      })),
    },
    inregistrare_RTVAI: {
      statusTvaIncasare: covers(cashVatFrom, cashVatUntil),
      dataInceputTvaInc: cashVatFrom,
      dataSfarsitTvaInc: cashVatUntil,
    },
    stare_inactiv: {
      statusInactivi: covers(inactiveFrom),
      dataInactivare: inactiveFrom,
      dataReactivare: '',
      dataPublicare: firm.inactivePublished ?? inactiveFrom,
    },
    inregistrare_SplitTVA: { statusSplitTVA: false },
    adresa_sediu_social: at && {
      sdenumire_Strada: at.strada,
      snumar_Strada: at.nr,
      sdenumire_Localitate: at.localitate,
      sdenumire_Judet: county,
    },
    adresa_domiciliu_fiscal: at && {
      ddenumire_Strada: at.strada,
      dnumar_Strada: at.nr,
      ddenumire_Localitate: at.localitate,
      ddenumire_Judet: county,
    },
  };
}

/** Statements that add up, different for every firm and the same at every call; none for a year that it did not finish. */
export function believable(firm: AnafFirm, year: number): number[] {
  const { code, since = '2010-01-15', struckOff, inactiveFrom, insolventFrom } = firm;
  const end = `${year}-12-31`;
  if (since > end || year >= currentYear() || (struckOff ?? '9999') <= end) return [];
  const kind = Number(code.slice(0, -1));
  const turnover = Math.round(80_000 * (1 + (kind % 41)) * 1.07 ** (year - 2018));
  const isTroubled = Boolean(struckOff ?? inactiveFrom ?? insolventFrom);
  const result = Math.round(turnover * (isTroubled ? -0.06 : 0.03 + ((kind + year) % 8) * 0.01));
  const [fixed, stocks, receivables, cash] = [0.25, 0.08, 0.14, 0.06].map((part) =>
    Math.round(turnover * part),
  ) as [number, number, number, number];
  const current = stocks + receivables + cash;
  const debts = Math.round((fixed + current) * (isTroubled ? 0.9 : 0.2 + (kind % 4) * 0.08));
  const income = Math.round(turnover * 1.01);
  const [profit, loss] = [Math.max(0, result), Math.max(0, -result)];
  const equity = fixed + current - debts;
  const staff = Math.round(turnover / 210_000);
  // prettier-ignore
  return [
    fixed, current, stocks, receivables, cash, 0, debts, 0, 0, equity, 200, 0,
    turnover, income, income - result, profit, loss, Math.round(profit * 0.84), loss, staff,
  ];
}
