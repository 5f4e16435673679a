/*
 * These tests hold the two readers of one parsed invoice to each other: the short summary for the
 * archive and the full content with lines and VAT. Fixtures give whole documents, and small edits
 * of a generated invoice give the odd spellings. Full results are compared with `toEqual` where
 * the entire shape matters, and with `toMatchObject` where a few fields carry the point. Both
 * readers are asynchronous, so their results, and the one rejection, are awaited.
 */
import { expect, it } from 'vitest';
import { eInvoiceFile, eInvoiceXml } from '../../../test/fixtures/eInvoices/index.ts';
import { parseUblInvoice, parseUblInvoiceFull } from './ublInvoice.ts';

it('reads discounts, charges, several rates, an exemption and an advance, past an attachment', async () => {
  // The sums check one another. Lines: 900 + 300 + 120 = 1320. VAT bases: 850 + 300 + 120 = 1270,
  // which is the 1320 less 90 of discounts plus 40 of charges; charges have no field of their own.
  // VAT: 178.5 + 33 = 211.5, so the total is 1481.5, and 981.5 remains to be paid after the
  // advance of 500.
  expect(await parseUblInvoiceFull(eInvoiceFile('discounts'))).toEqual({
    tip: 'Factură',
    numar: 'LIB 0001842',
    data_emiterii: '2026-02-12',
    data_scadentei: '2026-03-14',
    moneda: 'RON',
    furnizor: {
      nume: 'Librăria și Birotica Morii SRL',
      cif: '57318220',
      adresa: 'Str. Morii 4, Turda, RO-CJ',
      tara: 'RO',
    },
    client: {
      nume: 'Asociația Cititorii Gării',
      cif: '48712054',
      adresa: 'Piața Gării 1, SECTOR1, RO-B',
      tara: 'RO',
    },
    iban: 'RO49AAAA1B31007593840000',
    note: 'Comanda 77 & 78 · Marfa rămâne a furnizorului până la plată.',
    linii: [
      {
        id: '1',
        denumire: 'Agrafe 28 mm',
        descriere: 'Cutie de 1.000 de bucăți',
        cantitate: 24_000,
        um: 'H87',
        pret_unitar: 0.0375,
        valoare: 900,
        cota_tva: 21,
      },
      {
        id: '2',
        denumire: 'Manual de geografie',
        descriere: '',
        cantitate: 12,
        um: 'H87',
        pret_unitar: 25,
        valoare: 300,
        cota_tva: 11,
      },
      {
        id: '3',
        denumire: 'Lecție de caligrafie',
        descriere: '',
        cantitate: 1.5,
        um: 'HUR',
        pret_unitar: 80,
        valoare: 120,
        cota_tva: 0,
      },
    ],
    tva: [
      { baza: 850, tva: 178.5, cota: 21, categorie: 'S', scutire: '' },
      { baza: 300, tva: 33, cota: 11, categorie: 'S', scutire: '' },
      {
        baza: 120,
        tva: 0,
        cota: 0,
        categorie: 'E',
        scutire: 'Scutit, art. 292 alin. (1) lit. f) din Codul fiscal',
      },
    ],
    totaluri: {
      valoare_linii: 1320,
      baza: 1270,
      tva: 211.5,
      total: 1481.5,
      de_plata: 981.5,
      reduceri: 90,
      avans: 500,
    },
  });
});

it('takes the VAT of an invoice in euro once, and codes of other countries as they are', async () => {
  const xml = eInvoiceFile('currency');
  // The supplier's code starts with two letters, so `companyCode` returns it without asking for
  // digits alone. A VAT total marked with another currency than the invoice's must not be added to
  // the 42.
  expect(await parseUblInvoice(xml)).toEqual({
    invoiceNumber: '2026/17',
    issueDate: '2026-02-27',
    currency: 'EUR',
    supplier: { cif: 'ATU78304611', name: 'Feinkost Lindner GmbH' },
    customer: { cif: '57120345', name: 'Băcănia Dealul Verde SRL' },
    totalFaraTva: 200,
    totalTva: 42,
    total: 242,
    isCreditNote: false,
  });
  // `toMatchObject` still compares the length of arrays, so this also proves there is one line and
  // one VAT rate. The line's value is 0.125 × 1600 = 200.
  expect(await parseUblInvoiceFull(xml)).toMatchObject({
    linii: [{ denumire: 'Trufe "Perigord" & co', cantitate: 0.125, pret_unitar: 1600 }],
    tva: [{ baza: 200, tva: 42 }],
    totaluri: { tva: 42 },
  });
});

it('counts a credit note against the company and shows it as written', async () => {
  const xml = eInvoiceFile('creditNote');
  // The summary turns the signs, 50 to -50, so that adding up rows subtracts credit notes. The
  // empty `cif` is what remains when the tax scheme gives no code and the legal entity's number is
  // not two to ten digits.
  expect(await parseUblInvoice(xml)).toMatchObject({
    customer: { cif: '', name: 'Ionescu Maria' },
    totalFaraTva: -50,
    totalTva: -10.5,
    total: -60.5,
    isCreditNote: true,
  });
  // The same document keeps its positive amounts here, since the full content is for display.
  // Quantities come from `CreditedQuantity` when a line has no `InvoicedQuantity`.
  expect(await parseUblInvoiceFull(xml)).toMatchObject({
    tip: 'Notă de credit (storno)',
    data_scadentei: '2026-03-01',
    linii: [{ cantitate: 2, um: 'H87', valoare: 50 }],
    totaluri: { total: 60.5 },
  });
});

// Each case is a name, an edit of the XML and the fields it must lead to. In the replacement
// strings `$&` puts the matched tag back, so the new `TaxTotal` lands before the old one; it names
// no currency, counts as the invoice's own, and gives 1 + 21 = 22.
it.each([
  ['a comma for the point', (xml: string) => xml.replace('>121.00<', '>121,00<'), { total: 121 }],
  [
    'only the amount to be paid',
    (xml: string) => xml.replace(/<cbc:TaxInclusiveAmount.*?<\/cbc:TaxInclusiveAmount>/, ''),
    { total: 121 },
  ],
  [
    'no currency',
    (xml: string) => xml.replace(/<cbc:DocumentCurrencyCode>.*?>/, ''),
    { currency: 'RON', totalTva: 21 },
  ],
  [
    'two sums of VAT in its currency',
    (xml: string) =>
      xml.replace('<cac:TaxTotal>', '<cac:TaxTotal><cbc:TaxAmount>1</cbc:TaxAmount></cac:TaxTotal>$&'),
    { totalTva: 22 },
  ],
  [
    'no company code but a number of the trade register',
    (xml: string) =>
      xml.replace(/<cac:PartyTaxScheme>.*?<\/cac:PartyTaxScheme>/, '').replace('>57318220<', '>J12/1/2019<'),
    { supplier: { cif: '', name: 'Librăria și Birotica Morii SRL' } },
  ],
])('reads an invoice with %s', async (_what, change, expected) => {
  const xml = eInvoiceXml({});
  // `replace` returns the text unchanged when its pattern is not found. Without this check, a
  // change in the fixture could leave a case testing the plain invoice.
  expect(change(xml)).not.toBe(xml);
  expect(await parseUblInvoice(change(xml))).toMatchObject(expected);
});

it('knows what is no invoice, and fails with what is no XML', async () => {
  // Well-formed XML with another root element, here an error message, gives null from both readers
  // instead of an exception.
  const xml = '<header><error errorMessage="CIF invalid"/></header>';
  expect([await parseUblInvoice(xml), await parseUblInvoiceFull(xml)]).toEqual([null, null]);
  await expect(parseUblInvoice('{"eroare": "mentenanță"}')).rejects.toThrow('nu conține date XML');
});

it('reads thousands of lines with an attachment of megabytes', async () => {
  const lines = Array.from({ length: 3000 }, (_, i) => ({ name: `Reper ${i}`, amount: 1, rate: 21 }));
  // Four characters a million times make an attachment of 4 MB. It goes before the supplier, so
  // the parser has to get past it to reach the parties and the lines.
  const attachment = `<cac:Attachment><x>${'QUJD'.repeat(1_000_000)}</x></cac:Attachment>`;
  const xml = eInvoiceXml({ lines }).replace('<cac:AccountingSupplierParty>', `${attachment}$&`);
  const invoice = await parseUblInvoiceFull(xml);
  // 3000 lines of 1 at 21% give a base of 3000 and a VAT of 630.
  expect(invoice).toMatchObject({ totaluri: { baza: 3000, tva: 630 } });
  expect(invoice?.linii).toHaveLength(3000);
});
