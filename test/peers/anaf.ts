import type { AnafEntry } from '../../contract/anaf.ts';
import type { BilantYear } from '../../contract/bilant.ts';
import { startPeer, type Answer, type Asked } from './peer.ts';

/** A company as the tax authority knows it. Periods are [from, to], dates "YYYY-MM-DD"; an open one has no end. */
export interface AnafFirm {
  cui: number;
  denumire: string;
  /** The newest first. */
  tva?: Period[];
  tvaIncasare?: Period;
  inactiv?: Period & { publicat?: string };
  splitTva?: boolean;
  radiat?: string;
  eFactura?: boolean;
  caen?: number;
  nrRegCom?: string;
  inregistrat?: string;
  strada?: string;
  numar?: string;
  localitate?: string;
  judet?: string;
  /** Filed statements: the figures I1, I2, … of each year. */
  bilant?: Record<number, number[]>;
}

type Period = [from: string, to?: string];

/** The tax authority: who pays VAT, as of any date, and the statements that companies have filed. */
export async function startAnaf(firms: AnafFirm[], port?: number) {
  const peer = await startPeer(
    { 'POST /api/PlatitorTvaRest/v9/tva': vatPayers, 'GET /bilant': statements },
    port,
  );
  const anaf = Object.assign(peer, { firms });
  return anaf;

  function vatPayers({ body }: Asked): Answer {
    const asked = JSON.parse(body) as { cui: number; data: string }[];
    if (asked.length > 100) return { status: 400, text: 'Maxim 100 de CUI-uri' };
    const answers = asked.map(({ cui, data }) => {
      const firm = anaf.firms.find((one) => one.cui === cui);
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
    const firm = anaf.firms.find((one) => one.cui === cui);
    const figures = firm?.bilant?.[an] ?? [];
    const year: BilantYear = {
      an,
      cui,
      deni: firm?.denumire ?? '',
      caen: firm?.caen ?? 0,
      den_caen: '',
      i: figures.map((value, index) => ({ indicator: `I${index + 1}`, val_indicator: value })),
    };
    return { json: year };
  }
}

function entryOf(firm: AnafFirm, date: string): AnafEntry {
  const covers = (period?: Period) => !!period && period[0] <= date && (!period[1] || period[1] > date);
  const { inactiv, tvaIncasare, radiat, strada = '', numar = '', localitate = '', judet = '' } = firm;
  const street = [strada && `STR. ${strada}`, numar && `NR.${numar}`].filter(Boolean).join(', ');
  return {
    date_generale: {
      cui: firm.cui,
      denumire: firm.denumire,
      adresa: [judet && `JUD. ${judet}`, localitate, street].filter(Boolean).join(', ').toUpperCase(),
      nrRegCom: firm.nrRegCom ?? '',
      telefon: '',
      codPostal: '',
      cod_CAEN: firm.caen ? String(firm.caen).padStart(4, '0') : '',
      data_inregistrare: firm.inregistrat ?? '',
      stare_inregistrare: radiat
        ? `RADIERE din data ${radiat}`
        : `INREGISTRAT din data ${firm.inregistrat ?? '2010-01-15'}`,
      forma_juridica: 'SOCIETATE COMERCIALĂ CU RĂSPUNDERE LIMITATĂ',
      forma_organizare: 'PERSOANA JURIDICA',
      forma_de_proprietate: 'PROPR.PRIVATA-CAPITAL PRIVAT AUTOHTON',
      organFiscalCompetent: judet && `Administraţia Judeţeană a Finanţelor Publice ${judet}`,
      iban: '',
      act: '',
      statusRO_e_Factura: firm.eFactura ?? false,
    },
    inregistrare_scop_Tva: {
      scpTVA: !!firm.tva?.some(covers),
      perioade_TVA: (firm.tva ?? []).map(([from, to = '']) => ({
        data_inceput_ScpTVA: from,
        data_sfarsit_ScpTVA: to,
        mesaj_ScpTVA: to && 'Anulare la cererea persoanei impozabile',
      })),
    },
    inregistrare_RTVAI: {
      statusTvaIncasare: covers(tvaIncasare),
      dataInceputTvaInc: tvaIncasare?.[0] ?? '',
      dataSfarsitTvaInc: tvaIncasare?.[1] ?? '',
    },
    stare_inactiv: {
      statusInactivi: covers(inactiv),
      dataInactivare: inactiv?.[0] ?? '',
      dataReactivare: inactiv?.[1] ?? '',
      dataPublicare: inactiv?.publicat ?? inactiv?.[0] ?? '',
    },
    inregistrare_SplitTVA: { statusSplitTVA: firm.splitTva ?? false },
    adresa_sediu_social: {
      sdenumire_Strada: strada,
      snumar_Strada: numar,
      sdenumire_Localitate: localitate,
      sdenumire_Judet: judet.toUpperCase(),
    },
    adresa_domiciliu_fiscal: {
      ddenumire_Strada: strada,
      dnumar_Strada: numar,
      ddenumire_Localitate: localitate,
      ddenumire_Judet: judet.toUpperCase(),
    },
  };
}
