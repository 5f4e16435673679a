/*
 * Puts accountants' questions to the server's MCP tools through a connected client and compares
 * the answers with sums worked out from books built in code. The setup starts an ANAF peer, the
 * server and a user, imports nine months for each of two firms, and leaves the client, the user id
 * and the segment ids in shared variables. The table of questions is then asked against that data.
 * The single tests after it import more files under the same user, one of them under the
 * workshop's own code, so the table has to run before them.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  auditFile,
  companyCode,
  credit,
  debit,
  emptyBooks,
  type AuditFile,
} from '../../../test/fixtures/auditFile.ts';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { startAnaf } from '../../../test/peers/anaf.ts';
import { callTool, connectClients } from '../../../test/setup/mcpClients.ts';
import { startTestServer } from '../../../test/setup/server.ts';
import { getDatabase } from '../../config/database.ts';
import { settings } from '../../config/settings.ts';
import { makeApiKey } from '../../services/accounts/apiKeys.ts';
import { gatherImportContext } from '../../services/assistant/importContext.ts';
import { runAllVerifications } from '../../services/corelatii/index.ts';

/*
 * What accountants ask, the tool and arguments to which its description leads an assistant, and the right answer from
 * the books of two firms, January to September 2025. The workshop's April was corrected after September had been sent.
 * The bakery's September came in two segments, and its program writes no VAT numbers of partners.
 */
const workshop = { cui: companyCode(7654321), company_name: 'Atelierul Stejarul SRL' };
const bakery = { cui: companyCode(8654321), company_name: 'Brutăria Spicul SRL' };
/**
 * This firm and the next are suppliers of the bakery, not firms of the account. That is why a
 * search for "Moara" among the account's firms finds nothing, and why asking for its EU statistics
 * answers that the firm does not exist.
 */
const stoppedMill = { name: 'Moara Stinsă SRL', code: companyCode(4400123) };
const unlisted = { name: 'Transport Rapid SRL', code: companyCode(4400456) };
const january = { start_date: '2025-01-01', end_date: '2025-01-31' };

/** Sells 1000 lei in January, 9000 in September. */
function workshopMonth(file: AuditFile, number: number, sold = number * 1000): AuditFile {
  // The zero before the month is fixed, so this holds for months 1 to 9; month 10 would give
  // "2025-010".
  const on = (day: number) => `2025-0${number}-${String(day).padStart(2, '0')}`;
  const sale = (customer: string, day: number, amount: number) =>
    file.sale({ customer, invoice_date: on(day), lines: [{ account_id: '704', amount }] });
  const [pensiune, lemn] = ['Pensiunea Iezer SRL', 'Lemn Codru SRL'];
  // Sold is net; the fixture's VAT is 19%, so January's 1000 becomes an invoice of 1190. The
  // receipt on the 25th pays exactly that, which leaves this customer with no balance at the end
  // of a month.
  sale(pensiune, 5, sold);
  file.receive({ customer: pensiune, amount: sold * 1.19, transaction_date: on(25) });
  const wood = [{ account_id: '604', amount: number * 100 }];
  file.purchase({ supplier: lemn, invoice_date: on(8), lines: wood });
  // Pays the month's wood in full: 100 net plus 19 VAT, times the month's number. September buys
  // 900 and pays 1071, so nothing stays owed to this supplier.
  file.pay({ supplier: lemn, amount: number * 119, transaction_date: on(20) });
  // Taxes carry the firm's own code.
  const itself = { supplier_id: `00RO${workshop.cui}` };
  // With the firm's own code on the line, the 5000 a month must not be ranked as paid to a
  // supplier. Over nine months that is 45000, far above the 1131 paid to the wood supplier, who is
  // nevertheless the sole name expected at the top.
  const taxes = { account_id: '4315', ...itself };
  file.pay({ supplier: 'Bugetul de stat', amount: 5000, transaction_date: on(24), line: taxes });
  // Never paid, so 2000 net stays open as 2380. At the end of March the invoice is 20 days old and
  // counts under 0_30; on 30 September it is 203 days old and counts under peste_90.
  if (number === 3) sale('Datornic Vechi SRL', 11, 2000);
  // Raises April's costs from 400 to 450 and gives the cash account its one movement. The credit
  // line names the firm itself as partner, and the account sheet is expected to show no partner
  // there.
  if (number === 4) file.post([debit('6022', 50), credit('5311', 50, itself)], { transaction_date: on(15) });
  if (number === 8) {
    // Stays unpaid at 595, and is 41 days old on 30 September. It also lifts August's income from
    // 8000 to 8500, which the comparison with September relies on.
    sale('Datornic Nou SRL', 20, 500);
    const planks = [{ account_id: '301', amount: 700, tax_code: '000000' }];
    // The supplier is set up with its country before the purchase names it. This is the one
    // purchase that the EU statistics for the third quarter should find: 700, in August.
    file.supplier('Holzhandel GmbH', { address_country: 'DE', tax_registration_number: 'DE811569869' });
    // Nothing pays this invoice, and it is expected to stay at 700 with no VAT on top. On 30
    // September it is 47 days old, so it is the whole of what the workshop owes its suppliers.
    file.purchase({ supplier: 'Holzhandel GmbH', invoice_date: on(14), lines: planks });
  }
  if (number === 9) {
    const { transaction_id } = file.pay({ supplier: lemn, amount: 60, transaction_date: on(28) });
    // Takes the entry away but leaves the payment, so the two sections of the file disagree on
    // purpose. Payments to the supplier then come to 1071 + 60 = 1131 with a warning, while the
    // bank balance of 104385 knows nothing of the 60.
    file.transactions = file.transactions.filter((entry) => entry.transaction_id !== transaction_id);
  }
  return file;
}

/** Sells 300 lei in January, 2700 in September, and is paid for nothing. */
function bakeryMonth(file: AuditFile, number: number): AuditFile {
  const on = (day: string) => `2025-0${number}-${day}`;
  // Income over nine months is 300 × 45 = 13500. Since no receipt is ever booked, the customer
  // owes it all with VAT: 13500 × 1.19 = 16065, of which September adds 3213.
  const bread = [{ account_id: '707', amount: number * 300 }];
  file.sale({ customer: 'Cantina Veche SRL', invoice_date: on('10'), lines: bread });
  for (const { name, code } of [stoppedMill, unlisted]) {
    const lines = [{ account_id: '371', amount: 100 }];
    // The id is rewritten before the purchase refers to the supplier by name. The registration
    // number and the id are then what carries the company code, once the VAT number is blanked
    // below.
    file.supplier(name, { registration_number: `00${code}` }).supplier_id = `00${code}`;
    // Goods go to account 371, which is stock and not a cost, so the bakery's profit equals its
    // sales. The two purchases bring 19 of deductible VAT each, which makes September's VAT 513 −
    // 38 = 475.
    file.purchase({ supplier: name, invoice_date: on('03'), lines });
  }
  // Runs after the sale and the purchases, when the partners they need are in the lists. Done
  // earlier, it would miss those added later in the month.
  for (const partner of [...file.suppliers, ...file.customers]) partner.tax_registration_number = '';
  return file;
}

/** Both segments repeat accounts and partners with their balances; documents and entries stand in one of them. */
function inSegments(file: AuditFile): AuditFile[] {
  // The balances are settled on the whole month before it is divided. Worked out from one half,
  // they would miss the entries that stand in the other.
  const { accounts, suppliers, customers } = file.settled();
  return [1, 2].map((segment_index) => {
    const part = emptyBooks({ ...file.header, segment_index, total_segments: 2 });
    // Segment 1 takes places 0, 2, 4 and segment 2 takes 1, 3, 5, so nothing is lost or doubled.
    // Each list is dealt out by itself, so an invoice and its entry may land in different
    // segments.
    const own = <T>(list: T[]) => list.filter((_, place) => place % 2 === segment_index - 1);
    const { transactions, sales, purchases, payments } = file;
    // The parts take over the settled balances as they are. Closing is turned off because neither
    // half has all the entries from which a month could be closed.
    Object.assign(part, { accounts, suppliers, customers, closesMonths: false });
    part.transactions = own(transactions);
    part.sales = own(sales);
    part.purchases = own(purchases);
    part.payments = own(payments);
    return part;
  });
}

/**
 * An object is compared loosely with the tool's structured value, so fields it leaves out are not
 * checked. A pattern is compared with the text of the reply, which suits refusals and
 * explanations.
 */
type Row = [question: string, tool: string, input: object, answer: object | RegExp];
const [atWorkshop, atBakery] = [{ cui: workshop.cui }, { cui: bakery.cui }];
/**
 * The answer expected where a question names no month. April's correction is imported after
 * September, so the latest declaration has to be chosen by its period and not by the order of
 * import.
 */
const september = { perioada: '9/2025 - 9/2025' };
const april = { luna: '2025-04' };

/**
 * Arrays in an answer must match in length too, so one partner listed means that no other may
 * appear. Yearly sums take the corrected April: 45000 + 1000 for the correction + 2000 + 500 =
 * 48500 income, 4500 + 50 = 4550 costs, 43950 profit. VAT for September is 1710 − 171 = 1539, and
 * for April 950 − 76 = 874; the first April would have given 684. Whoever changes an amount in the
 * two month builders has to work these out again.
 */
const questions: Row[] = [
  [
    'Ce firme am în cont?',
    'lista_firme',
    {},
    [
      { cui: workshop.cui, ultima_declaratie: september },
      { ...atBakery, declaratii: 9 },
    ],
  ],
  ['Ce CUI are brutăria?', 'lista_firme', { nume: 'brutaria' }, [atBakery]],
  ['Avem o firmă Moara?', 'lista_firme', { nume: 'Moara' }, /Nicio firmă din cont nu are „Moara”/],
  ['Ce luni am declarat?', 'sumar_firma', atWorkshop, { declaratii_recente: { length: 9 } }],
  [
    'Câte e-facturi avem?',
    'sumar_firma',
    atWorkshop,
    {
      efactura: { facturi_emise: 0, facturi_primite: 0, arhiva_cuprinde_facturi_din: '2025-10-20' },
    },
  ],
  ['Câte e-facturi are brutăria?', 'sumar_firma', atBakery, { efactura: 'neconectată' }],
  [
    'Ce profit avem?',
    'sumar_firma',
    atWorkshop,
    { ultima_declaratie: { ...september, rulaje: { venituri: 9000, cheltuieli: 900, profit: 8100 } } },
  ],
  [
    'Ce profit avem anul acesta?',
    'sumar_firma',
    atWorkshop,
    { ultima_declaratie: { rezultat_an: { an: 2025, pana_la: '2025-09', profit: 43950 } } },
  ],
  [
    'Ce cifră de afaceri avem anul acesta?',
    'sumar_firma',
    { cui: `CUI RO ${workshop.cui.replace(/(?=(\d{3})+$)/g, '.')}` },
    {
      ultima_declaratie: {
        rezultat_an: { cifra_de_afaceri: 48500, venituri: 48500, cheltuieli: 4550 },
      },
    },
  ],
  [
    'Arată-mi balanța din martie.',
    'balanta_firma',
    { ...atWorkshop, perioada: '2025-03' },
    /Parametru necunoscut: perioada\. Se pot trimite: cui, import_id, luna, cont, limita\./,
  ],
  ['Cât TVA avem de plată?', 'tva_sumar', atWorkshop, { ...september, estimare: { tva_de_plata: 1539 } }],
  [
    'Cât TVA am avut în aprilie?',
    'tva_sumar',
    { ...atWorkshop, ...april },
    { estimare: { tva_de_plata: 874 } },
  ],
  [
    'Cât TVA am avut în noiembrie?',
    'tva_sumar',
    { ...atWorkshop, luna: '2025-11' },
    /nu cuprinde luna 2025-11.*2025-01 … 2025-09/,
  ],
  [
    'Cât TVA are brutăria de plată?',
    'tva_sumar',
    atBakery,
    { ...september, estimare: { tva_de_plata: 475 } },
  ],
  [
    'Cine îmi datorează de peste 90 de zile?',
    'vechime_creante',
    { ...atWorkshop, tip: 'clienti', interval: 'peste_90', limita: 1 },
    {
      total_pe_intervale: { '31_60': 595, peste_90: 2680, sold_anterior_declaratiei: 0 },
      parteneri: [{ partener: 'Datornic Vechi SRL', vechime: { peste_90: 2380 } }],
      parteneri_omisi: 1,
    },
  ],
  [
    'Ce creanțe vechi aveam la sfârșitul lui martie?',
    'vechime_creante',
    { ...atWorkshop, tip: 'clienti', luna: '2025-03' },
    {
      luni_fara_declaratie: ['2024-12'],
      total_pe_intervale: { '0_30': 2380, peste_90: 0, sold_anterior_declaratiei: 300 },
    },
  ],
  [
    'Cât datorăm furnizorilor, pe vechimi?',
    'vechime_creante',
    { ...atWorkshop, tip: 'furnizori' },
    { total_pe_intervale: { '31_60': 700, peste_90: 0 }, parteneri: [{ partener: 'Holzhandel GmbH' }] },
  ],
  [
    'Cine datorează brutăriei bani?',
    'solduri_parteneri',
    { ...atBakery, tip: 'clienti' },
    { total: 16065, parteneri: [{ nume: 'Cantina Veche SRL', sold: 16065 }] },
  ],
  [
    'Cui avem de plătit?',
    'solduri_parteneri',
    { ...atWorkshop, tip: 'furnizori' },
    { ...september, parteneri: [{ nume: 'Holzhandel GmbH', sold: 700 }] },
  ],
  [
    'Cât are de dat Datornic Nou?',
    'solduri_parteneri',
    { ...atWorkshop, tip: 'clienti', partener: 'S.C. Datornic Nou S.R.L.' },
    { total: 595, parteneri: [{ nume: 'Datornic Nou SRL' }] },
  ],
  [
    'Cât are de dat Popescu?',
    'solduri_parteneri',
    { ...atWorkshop, tip: 'clienti', partener: 'Popescu' },
    /^Declarația nu cuprinde niciun client cu „Popescu”/,
  ],
  [
    'Cât de veche e datoria Pensiunii Iezer?',
    'vechime_creante',
    { ...atWorkshop, tip: 'clienti', partener: 'Pensiunea Iezer' },
    /^Niciun client cu „Pensiunea Iezer” în nume sau în CUI nu are sold de încasat\. Declarația citită: 9\/2025/,
  ],
  [
    'Cine avea de dat bani la sfârșitul lui martie?',
    'solduri_parteneri',
    { ...atWorkshop, tip: 'clienti', luna: '2025-03' },
    { perioada: '3/2025 - 3/2025', total: 2680, parteneri: [{ sold: 2380 }, { sold: 300 }] },
  ],
  [
    'Cât de vechi e soldul lui Datornic Istoric?',
    'vechime_creante',
    { ...atWorkshop, tip: 'clienti', partener: 'Istoric' },
    { total_pe_intervale: { peste_90: 300 }, parteneri: [{ sold: 300 }] },
  ],
  [
    'Ce note s-au făcut pe 15 noiembrie?',
    'note_contabile',
    { ...atWorkshop, de_la: '2025-11-15', pana_la: '2025-11-15' },
    /Nu se știe .*2025-11/,
  ],
  [
    'Ce note s-au făcut pe 15 aprilie?',
    'note_contabile',
    { ...atWorkshop, de_la: '2025-04-15', pana_la: '2025-04-15', sumar: false },
    {
      perioada: '4/2025 - 4/2025',
      note: [{ data: '2025-04-15', linii: [{ cont: '6022', debit: 50 }, { cont: '5311' }] }],
    },
  ],
  [
    'Câte note au atins contul 604 în trimestrul II?',
    'note_contabile',
    { ...atWorkshop, cont: '604', de_la: '2025-04-01', pana_la: '2025-06-30' },
    // Each month's purchase, and its closing.
    { declaratii: { length: 3 }, numar_note: 6 },
  ],
  [
    'Cât am cheltuit cu materialele (604) tot anul?',
    'note_contabile',
    { ...atWorkshop, cont: '604', de_la: '2025-01-01' },
    { declaratii: { length: 9 }, rulaj_cont: { cont: '604', debit: 4500, credit: 0 } },
  ],
  [
    'Ce note s-au făcut pe 15 aprilie, în declarația aceasta?',
    'note_contabile',
    { ...atWorkshop, luna: '2025-09', de_la: '2025-04-15', pana_la: '2025-04-15' },
    /^Nicio notă.* Declarația citită: 9\/2025 - 9\/2025\.$/,
  ],
  [
    'Ce note s-au făcut între iunie și mai?',
    'note_contabile',
    { ...atWorkshop, de_la: '2025-06-30', pana_la: '2025-05-01' },
    /2025-06-30 vine după 2025-05-01/,
  ],
  [
    'Ce note avem din august încoace pe contul 301?',
    'note_contabile',
    { ...atWorkshop, cont: '301', de_la: '2025-08-01', pana_la: '2025-10-31', sumar: false },
    { luni_fara_declaratie: ['2025-10'], note: [{ data: '2025-08-14' }] },
  ],
  [
    'Cât am cumpărat din UE în trimestrul III?',
    'statistica_ue',
    { ...atWorkshop, trimestru: 3, an: 2025 },
    { total_achizitii_ue: 700, luni: [{ luna: '2025-08' }] },
  ],
  ['Cât a cumpărat din UE firma aceea?', 'statistica_ue', { cui: stoppedMill.code }, /Firma nu există/],
  [
    'Cât am cumpărat din UE în trimestrul IV?',
    'statistica_ue',
    { ...atWorkshop, trimestru: 4, an: 2025 },
    {
      luni_fara_declaratie: ['2025-10', '2025-11', '2025-12'],
      luni: expect.stringMatching(/^Nu se știe/) as string,
    },
  ],
  [
    'Ce facturi din SPV avem în septembrie?',
    'facturi_spv',
    { ...atWorkshop, luna: '2025-09' },
    /Nicio factură.*\n.*01.09.2025 – 30.09.2025 este anterioară/,
  ],
  [
    'Ce facturi din SPV avem?',
    'facturi_spv',
    atWorkshop,
    /^Nicio factură găsită\.\nCUI \d+: arhiva cuprinde facturile transmise în SPV din \d\d\.\d\d\.\d{4}\.$/,
  ],
  [
    'Ce facturi din SPV are brutăria în septembrie?',
    'facturi_spv',
    { ...atBakery, luna: '2025-09' },
    /nu este sincronizată cu SPV/,
  ],
  [
    'Am declarat toate facturile pe septembrie?',
    'reconciliere_spv_saft',
    { ...atWorkshop, luna: '2025-09', directie: 'emisa' },
    {
      directii: {
        emisa: { facturi_spv: 0, facturi_saft: 1, in_saft_lipsa_din_spv: [], in_saft_neverificabile: 1 },
      },
      avertisment: expect.stringContaining('anterioară') as string,
    },
  ],
  [
    'Am declarat toate facturile pe octombrie?',
    'reconciliere_spv_saft',
    { ...atWorkshop, luna: '2025-10', directie: 'emisa' },
    { directii: { emisa: expect.stringMatching(/^SPV nu are facturi.*SAF-T nu se știe/) as string } },
  ],
  [
    'Am furnizori inactivi?',
    'verifica_parteneri_bulk',
    atBakery,
    {
      cu_probleme: 2,
      probleme: [
        { cui: stoppedMill.code, nume: stoppedMill.name },
        { cui: unlisted.code, tip: 'furnizor' },
      ],
    },
  ],
  [
    'Cui am plătit cel mai mult?',
    'plati_incasari',
    { ...atWorkshop, tip: 'plati' },
    {
      top_furnizori_dupa_plati: [{ partener: 'Lemn Codru SRL', suma: 1131 }],
      avertisment: expect.stringContaining('o plată sau încasare care nu are notă contabilă') as string,
    },
  ],
  [
    'Cât am încasat prin bancă în martie?',
    'plati_incasari',
    { ...atWorkshop, luna: '2025-03' },
    { pe_luni: [{ luna: '2025-03', incasari: 3570, plati: 5357 }] },
  ],
  [
    'Cum a mers luna aceasta față de cea trecută?',
    'comparatie_perioade',
    atWorkshop,
    { perioada_veche: '8/2025 - 8/2025', rulaje: { venituri: { vechi: 8500, nou: 9000 } } },
  ],
  [
    'Cum a fost septembrie față de aprilie?',
    'comparatie_perioade',
    { ...atWorkshop, luna_1: '2025-04', luna_2: '2025-09' },
    { rulaje: { venituri: { vechi: 5000, nou: 9000 }, cheltuieli: { vechi: 450, nou: 900 } } },
  ],
  [
    'Cum a fost septembrie față de luna dinainte?',
    'comparatie_perioade',
    { ...atWorkshop, luna_1: '2025-09' },
    { perioada_veche: '8/2025 - 8/2025', perioada_noua: '9/2025 - 9/2025' },
  ],
  [
    'Cum a fost ianuarie față de decembrie?',
    'comparatie_perioade',
    { ...atWorkshop, luna_2: '2025-01' },
    /nu este mai veche decât cea din 1\/2025/,
  ],
  [
    'A fost mai bun ianuarie decât ianuarie?',
    'comparatie_perioade',
    { ...atWorkshop, luna_1: '2025-01', luna_2: '2025-01' },
    /în aceeași declarație \(1\/2025/,
  ],
  ['Are vreun partener urmărit probleme?', 'monitorizare_parteneri', { doar_alerte: true }, /este goală/],
  [
    'Câți bani avem în bancă?',
    'balanta_firma',
    { ...atWorkshop, cont: '5121' },
    { conturi: [{ sf_debit: 104385 }] },
  ],
  [
    'Cât datorau clienții brutăriei în balanță?',
    'balanta_firma',
    { ...atBakery, cont: '4111' },
    { conturi: [{ sf_debit: 16065 }] },
  ],
  [
    'Ce mișcări a avut casa în aprilie?',
    'fisa_cont',
    { ...atWorkshop, ...april, cont: '5311' },
    { rulaje: { credit: 50 }, miscari: [{ data: '2025-04-15', credit: 50 }] },
  ],
  [
    'Ce mișcări au avut clienții brutăriei?',
    'fisa_cont',
    { ...atBakery, cont: '4111' },
    { sold_final: { debit: 16065 }, rulaje: { debit: 3213 } },
  ],
  [
    'De la cine am luat scândurile?',
    'fisa_cont',
    { ...atWorkshop, cont: '301', luna: '2025-08' },
    { miscari: [{ debit: 700, nume_partener: 'Holzhandel GmbH' }] },
  ],
  [
    'Cui am dat bani din casă în aprilie?',
    'fisa_cont',
    { ...atWorkshop, ...april, cont: '5311' },
    { miscari: [expect.not.objectContaining({ partener: expect.anything() as string }) as object] },
  ],
  [
    'Ce cifră de afaceri a avut Moara Stinsă?',
    'situatii_financiare_firma',
    { cui: stoppedMill.code },
    /Baza de situații financiare este goală, deci nu se știe nimic/,
  ],
  [
    'Ce e în contul 462?',
    'fisa_cont',
    { ...atWorkshop, cont: '462' },
    /Contul 462 nu există .* Declarația citită: 9\/2025/,
  ],
  ['Ce erori are firma?', 'verificari_firma', atWorkshop, { ...september, total: { erori: 0 } }],
  [
    'Ce s-a vândut cel mai bine din iulie până în octombrie?',
    'analiza_produse',
    { ...atWorkshop, de_la: '2025-07', pana_la: '2025-10' },
    { total_vanzari: 24500, luni_fara_declaratie: ['2025-10'] },
  ],
  // Each word is looked for in the names of all partners, while nobody else is answered.
  [
    'Cât datorează fiecare?',
    'solduri_parteneri',
    { ...atWorkshop, tip: 'clienti', partener: 'a '.repeat(1000) },
    /must NOT have more than 200 characters/,
  ],
  // Assistants write "until now" so: months without end would end the server.
  [
    'Ce s-a vândut din iulie încoace?',
    'analiza_produse',
    { ...atWorkshop, de_la: '2025-07', pana_la: '9999-12' },
    /Luna 9999-12 nu există/,
  ],
  [
    'Cât vindem în UE?',
    'statistica_ue',
    { ...atWorkshop, trimestru: 4, an: 9999 },
    { luni_fara_declaratie: ['9999-10', '9999-11', '9999-12'] },
  ],
];

let client: Awaited<ReturnType<typeof connectClients>>['current'];
let anaf: Awaited<ReturnType<typeof startAnaf>>;
let userId: number;
/**
 * Import ids of the bakery's September, in the order of the segments. The setup fills it and the
 * test on segments reads it; the first id is the one the tool is expected to report for either.
 */
const segments: number[] = [];

beforeAll(async () => {
  const vat = null;
  // Both suppliers are inactive from February 2025, which is what the bulk check of the bakery's
  // partners must report as two problems.
  anaf = await startAnaf(
    [stoppedMill, unlisted].map((firm) => ({ ...firm, vat, inactiveFrom: '2025-02-01' })),
  );
  // Set before the server starts, so that lookups of companies go to the local peer and not to the
  // public service.
  settings.outside.anaf = anaf.url;
  const { base } = await startTestServer();
  const db = getDatabase();
  userId = await createUser(db);
  const store = async (file: AuditFile) => (await importFixture(db, file, { userId })).importId;

  let bread = bakeryMonth(emptyBooks({ ...bakery, ...january }), 1);
  // Each turn stores the month already built and then builds the next from it, so January to
  // August are stored here. September is left in the variable when the loop ends, to be stored in
  // segments.
  for (let month = 2; month <= 9; month += 1) {
    await store(bread);
    bread = bakeryMonth(bread.following(), month);
  }
  for (const segment of inSegments(bread)) segments.push(await store(segment));

  const opened = emptyBooks({ ...workshop, ...january });
  // The opening books must balance: 100000 in the bank and 300 owed by a customer, against 50300
  // of capital and 50000 of earlier result. That 50000 must not turn up in the year's profit of
  // 43950.
  opened.account('5121').opening_debit_balance = 100_000;
  opened.account('1012').opening_credit_balance = 50_300;
  // Last year's result, which nobody has moved.
  opened.account('121').opening_credit_balance = 50_000;
  // A balance with no invoice behind it, so its age is known only as older than 1 January. On 31
  // March that may be just 90 days, so it is reported apart as an earlier balance; by 30 September
  // it is surely over 90.
  opened.customer('Datornic Istoric SRL', { opening_debit_balance: 300 });
  let file = workshopMonth(opened, 1);
  await store(file);
  let corrected = file;
  for (let month = 2; month <= 9; month += 1) {
    if (month === 4) {
      // The first April, with sales of 4000, is stored but not kept in the variable. Both Aprils
      // are built from the same March.
      await store(workshopMonth(file.following(), month));
      // Later months follow from this version, with sales of 5000, so their opening balances
      // already include the correction although it has not been stored yet.
      corrected = file = workshopMonth(file.following(), month, 5000);
    } else {
      file = workshopMonth(file.following(), month);
      await store(file);
    }
  }
  // Coming last, it stands for a declaration corrected after later months were sent. April's
  // answers must come from it and not from the April stored first.
  await store(corrected);

  // The tax authority keeps messages for 60 days.
  const [from, until] = [Date.parse('2025-10-20'), Date.parse('2025-12-20')];
  // Invoices are covered from 20 October to 20 December, so September lies before the archive and
  // the tools have to say so instead of reporting missing invoices. The bakery gets no row, which
  // is why it is expected to be shown as not connected.
  await db.run(
    'INSERT INTO efactura_firms (user_id, cif, covered, last_sync_ms, first_sync_ms) VALUES (?, ?, ?, ?, ?)',
    [userId, workshop.cui, JSON.stringify([[from, until]]), until, until],
  );
  client = (await connectClients(base, await makeApiKey(userId))).current;
});

afterAll(() => anaf.close());

test.each(questions)('%s', async (_question, tool, input, answer) => {
  const { value, text, isError } = await callTool(client, tool, input);
  // A pattern is checked against the text alone, because such a reply may or may not be an error.
  // An object also requires that the call did not fail.
  if (answer instanceof RegExp) expect(text).toMatch(answer);
  else expect([value, isError]).toMatchObject([answer, false]);
});

test('one segment of a month stands for all of them', async () => {
  // Asked through either segment, the tool must answer with the first one's id and the VAT of the
  // whole month. Half of the documents would give another sum than 475.
  for (const import_id of segments) {
    const { value } = await callTool(client, 'tva_sumar', { ...atBakery, import_id });
    expect(value).toMatchObject({ import_id: segments[0], estimare: { tva_de_plata: 475 } });
    // What the assistant's page is told beside the question.
    const told = await gatherImportContext(import_id);
    expect(told).toContain('\n- Facturi: 3\n');
    expect(told).toContain('\n- estimare: {"tva_de_plata":475}\n');
    expect(told).toContain('\n- rulaje: {"venituri":2700,"cheltuieli":0,"profit":2700}\n');
    expect(told).toContain('"profit":13500}\n');
  }
});

test('a payment finds its entry in whatever segment it stands', async () => {
  const header = { cui: companyCode(9854321), start_date: '2025-09-01', total_segments: 2 };
  const [journal, documents] = [1, 2].map((segment_index) => emptyBooks({ ...header, segment_index }));
  journal!.pay({ supplier: 'Lemn Codru SRL', amount: 119 });
  // Empties the journal's list while moving it, so the entry stands in segment 1 alone and the
  // payment in segment 2 alone.
  documents!.payments = journal!.payments.splice(0);
  for (const file of [journal!, documents!]) await importFixture(getDatabase(), file, { userId });
  const { value } = await callTool(client, 'plati_incasari', { cui: header.cui });
  // The treasury account is written in the entry, so finding 5121 shows that the payment was
  // joined with it across segments. A payment without an entry would bring the warning that the
  // workshop gets.
  expect(value).toMatchObject({ pe_conturi_trezorerie: [{ cont: '5121', plati: 119 }] });
  expect(value).not.toHaveProperty('avertisment');
});

test("the year's result names the months that nobody has sent", async () => {
  const file = emptyBooks({ cui: companyCode(9954321), start_date: '2025-03-01', end_date: '2025-03-31' });
  file.account('5121').opening_debit_balance = 700;
  file.account('1012').opening_credit_balance = 200;
  // In books that begin in March, this is the result of the months before. It counts towards the
  // year's profit, 500 + 100 = 600, and the answer has to name January and February as months it
  // could not read.
  file.account('121').opening_credit_balance = 500;
  file.post([debit('5121', 100), credit('704', 100)]);
  await importFixture(getDatabase(), file, { userId });
  const { value } = await callTool(client, 'sumar_firma', { cui: file.header.cui });
  expect(value).toMatchObject({
    ultima_declaratie: {
      rezultat_an: {
        profit: 600,
        luni_fara_declaratie: ['2025-01', '2025-02'],
        nota: expect.stringContaining('soldul contului 121') as string,
      },
    },
  });
});

test("another state's VAT is none to be paid here, on whatever account it stands", async () => {
  const taxed = { tax_type: '300', tax_code: '310340', tax_amount: 190 };
  // The same foreign VAT is booked once on an account outside 4427 and once on a subaccount of it,
  // so a tool that goes by the account alone would fail in the second case.
  for (const [month, account] of [
    ['01', '446'],
    ['02', '4427.DE'],
  ] as const) {
    const file = auditFile({
      cui: companyCode(7654321),
      start_date: `2025-${month}-01`,
      end_date: `2025-${month}-28`,
    });
    file.taxes.push({ ...file.taxes[1]!, tax_code: '310340', tax_percentage: 0 });
    // The entry is given by hand so that the 190 lands on the chosen account. It balances: 1190
    // owed by the customer against 1000 of income and 190 of tax.
    file.sale({
      customer: 'Anke Vogt',
      lines: [{ account_id: '707', amount: 1000, ...taxed }],
      entry: [debit('4111', 1190), credit('707', 1000, taxed), credit(account, 190)],
    });
    const { importId } = await importFixture(getDatabase(), file, { userId });
    // The import is named because this firm already has later months, and without it the tool
    // would answer for September.
    const { value } = await callTool(client, 'tva_sumar', { cui: file.header.cui, import_id: importId });
    // The fixture's own sales give 950 and its payable VAT is 665. Had the 190 been counted, these
    // would be 1140 and 855. The sale still appears under its code with its base of 1000, but with
    // no VAT.
    expect(value).toMatchObject({
      rulaje: { tva_colectat_4427: 950 },
      estimare: { tva_de_plata: 665 },
      pe_coduri_taxa: { vanzari: [{ tva: 950 }, { cod: '310340', baza: 1000, tva: 0 }] },
    });
  }
});

test('what the checks found comes with its solutions, once for each rule', async () => {
  const file = auditFile();
  file.journalLine('604').tax_code = '000000';
  const { importId } = await importFixture(getDatabase(), file, { userId });
  // The tool reads stored results, so the checks have to run on this import before it is asked.
  await runAllVerifications(importId);
  const { value } = await callTool(client, 'verificari_firma', { cui: file.header.cui, status: 'eroare' });
  expect(value).toMatchObject({
    rezultate: expect.arrayContaining([expect.objectContaining({ cod: 'ANAF-001' })]) as object[],
    solutii: { 'ANAF-001': expect.stringContaining('Completați pe linia notei codul') as string },
  });
});

test('an invoice that was taken back makes no old debt young', async () => {
  const cui = companyCode(9654321);
  const quarter = emptyBooks({ cui, start_date: '2025-07-01', end_date: '2025-09-30' });
  const customer = 'Refacturat SRL';
  // Opening on 1 July, this debt is at least 92 days old on 30 September, which puts it over the
  // 90-day limit.
  quarter.customer(customer, { opening_debit_balance: 1190 });
  for (const [day, amount] of [
    ['10', 1000],
    ['12', -1000],
    ['12', 100],
  ] as const) {
    // The invoices come to 1190, −1190 and 119, so the customer owes 1190 + 119 = 1309. If the
    // cancelled invoice still counted when the balance is spread over the newest ones, all 1309
    // would look younger than 30 days.
    quarter.sale({ customer, invoice_date: `2025-09-${day}`, lines: [{ account_id: '704', amount }] });
  }
  await importFixture(getDatabase(), quarter, { userId });
  const { value } = await callTool(client, 'vechime_creante', { cui, tip: 'clienti' });
  expect(value).toMatchObject({ parteneri: [{ sold: 1309, vechime: { '0_30': 119, peste_90: 1190 } }] });
});

test('money that no payment names is not left out, and what a bank has lent is no less money', async () => {
  const cui = companyCode(9754321);
  const file = emptyBooks({ cui, start_date: '2025-09-01' });
  file.account('5121').opening_debit_balance = 5000;
  file.account('5191').opening_credit_balance = 5000;
  file.post([debit('5311', 1190), credit('707', 1000), credit('4427', 190)]);
  // Moves 700 from cash to the bank. This is neither received nor paid, so the total received must
  // stay at 1190 and not grow to 1890.
  file.post([debit('5121', 700), credit('5311', 700)]);
  await importFixture(getDatabase(), file, { userId });
  const { value } = await callTool(client, 'plati_incasari', { cui });
  // With no payments in the file, the totals can come only from the entries. The note says so, and
  // the split by month is left out.
  expect(value).toMatchObject({
    toti_banii: { incasari: 1190, plati: 0 },
    nota: expect.stringContaining('nu conține secțiunea Payments') as string,
  });
  expect(value).not.toHaveProperty('pe_luni');

  // The same month is sent again with one payment added. Receipts must stay at 1190, not double to
  // 2380, while the split by month follows the payments and shows 0 received and 119 paid.
  file.pay({ supplier: 'Lemn Codru SRL', amount: 119 });
  await importFixture(getDatabase(), file, { userId });
  expect((await callTool(client, 'plati_incasari', { cui })).value).toMatchObject({
    toti_banii: { incasari: 1190, plati: 119 },
    pe_luni: [{ incasari: 0, plati: 119 }],
  });
  const { value: firm } = await callTool(client, 'sumar_firma', { cui });
  // The 5000 on account 5191 is a bank loan and is not taken off the money at hand: the sum is
  // 6071, not 1071.
  expect(firm).toMatchObject({ ultima_declaratie: { trezorerie_sold_final: 5000 + 1190 - 119 } });
});
