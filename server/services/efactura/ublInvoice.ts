import { cuiCanonic } from '../../../contract/companyCodes.ts';
import type { InvoiceContent, InvoiceParty } from '../../../contract/efactura.ts';
import { parseLongXmlTree, type XmlElement } from '../../base/files/xmlTree.ts';
import { inTurns } from '../../utils/longLists.ts';
import { leadingNumber } from '../../utils/numbers.ts';
import { round2 } from '../../utils/money.ts';

/*
 * Reads e-invoices: UBL 2.1 in the Romanian profile CIUS-RO, an `Invoice` or a `CreditNote`. Elements go by their
 * local names, since every program gives the namespaces prefixes of its own.
 */

/** What the archive keeps of an invoice in its row. */
export interface InvoiceSummary {
  invoiceNumber: string;
  issueDate: string;
  currency: string;
  supplier: PartySummary;
  customer: PartySummary;
  /** Below zero in a credit note, as the other amounts. */
  totalFaraTva: number;
  totalTva: number;
  total: number;
  isCreditNote: boolean;
}

export interface PartySummary {
  cif: string;
  name: string;
}

/** Null when the XML is no invoice; throws when it is no XML. */
export async function parseUblInvoice(xml: string): Promise<InvoiceSummary | null> {
  const document = await readDocument(xml);
  if (!document) return null;
  const { content, isCreditNote } = document;
  const totals = totalsOf(content);
  const signed = (amount: number) => (isCreditNote ? -amount : amount) + 0;
  return {
    invoiceNumber: txt(content, 'ID'),
    issueDate: txt(content, 'IssueDate'),
    currency: currencyOf(content),
    supplier: partyInfo(child(content, 'AccountingSupplierParty')),
    customer: partyInfo(child(content, 'AccountingCustomerParty')),
    totalFaraTva: signed(totals.baza),
    totalTva: signed(totals.tva),
    total: signed(totals.total),
    isCreditNote,
  };
}

/** The whole content, with amounts as written; null and errors as above. */
export async function parseUblInvoiceFull(xml: string): Promise<InvoiceContent | null> {
  const document = await readDocument(xml);
  if (!document) return null;
  const { content, isCreditNote } = document;
  const payments = all(content, 'PaymentMeans');
  return {
    tip: isCreditNote ? 'Notă de credit (storno)' : 'Factură',
    numar: txt(content, 'ID'),
    data_emiterii: txt(content, 'IssueDate'),
    // Credit notes have it with the payment.
    data_scadentei: txt(content, 'DueDate') || firstOf(payments, 'PaymentDueDate'),
    moneda: currencyOf(content),
    furnizor: partyDetails(child(content, 'AccountingSupplierParty')),
    client: partyDetails(child(content, 'AccountingCustomerParty')),
    iban: firstOf(payments, 'PayeeFinancialAccount', 'ID'),
    note: textsOf(all(content, 'Note')).join(' · '),
    linii: await linesOf(content),
    tva: vatTotals(content)
      .flatMap((total) => all(total, 'TaxSubtotal'))
      .map((part) => ({
        baza: num(part, 'TaxableAmount'),
        tva: num(part, 'TaxAmount'),
        cota: num(part, 'TaxCategory', 'Percent'),
        categorie: txt(part, 'TaxCategory', 'ID'),
        scutire: textsOf(all(child(part, 'TaxCategory'), 'TaxExemptionReason')).join(' · '),
      })),
    totaluri: totalsOf(content),
  };
}

async function readDocument(xml: string) {
  const content = await parseLongXmlTree(xml);
  const kind = localName(content);
  if (kind !== 'Invoice' && kind !== 'CreditNote') return null;
  return { content, isCreditNote: kind === 'CreditNote' };
}

function currencyOf(content: XmlElement): string {
  return txt(content, 'DocumentCurrencyCode') || 'RON';
}

function totalsOf(content: XmlElement): InvoiceContent['totaluri'] {
  const totals = child(content, 'LegalMonetaryTotal');
  return {
    valoare_linii: num(totals, 'LineExtensionAmount'),
    baza: num(totals, 'TaxExclusiveAmount'),
    tva: round2(vatTotals(content).reduce((sum, total) => sum + num(total, 'TaxAmount'), 0)),
    total: num(totals, 'TaxInclusiveAmount') || num(totals, 'PayableAmount'),
    de_plata: num(totals, 'PayableAmount'),
    reduceri: num(totals, 'AllowanceTotalAmount'),
    avans: num(totals, 'PrepaidAmount'),
  };
}

/** Invoices in other currencies tell their VAT a second time in lei. */
function vatTotals(content: XmlElement): XmlElement[] {
  const currency = currencyOf(content);
  return all(content, 'TaxTotal').filter(
    (total) => (child(total, 'TaxAmount')?.attributes.currencyID || currency) === currency,
  );
}

async function linesOf(content: XmlElement): Promise<InvoiceContent['linii']> {
  const invoiced = all(content, 'InvoiceLine');
  const lines: InvoiceContent['linii'] = [];
  await inTurns(invoiced.length > 0 ? invoiced : all(content, 'CreditNoteLine'), (line) => {
    const quantity = child(line, 'InvoicedQuantity') ?? child(line, 'CreditedQuantity');
    const item = child(line, 'Item');
    const category = child(item, 'ClassifiedTaxCategory');
    lines.push({
      id: txt(line, 'ID'),
      denumire: txt(item, 'Name'),
      descriere: txt(item, 'Description'),
      cantitate: numberOf(quantity?.text),
      um: quantity?.attributes.unitCode ?? '',
      pret_unitar: unitPrice(child(line, 'Price')),
      valoare: num(line, 'LineExtensionAmount'),
      cota_tva: category ? num(category, 'Percent') : null,
    });
  });
  return lines;
}

/** Some prices are those of a hundred or a thousand pieces. */
function unitPrice(price: XmlElement | undefined): number {
  const amount = num(price, 'PriceAmount');
  const pieces = num(price, 'BaseQuantity');
  return pieces > 0 && pieces !== 1 ? Number((amount / pieces).toFixed(8)) : amount;
}

function partyInfo(role: XmlElement | undefined): PartySummary {
  const party = child(role, 'Party') ?? role;
  return { cif: companyCode(party), name: nameOf(party) };
}

function partyDetails(role: XmlElement | undefined): InvoiceParty {
  const party = child(role, 'Party') ?? role;
  const address = child(party, 'PostalAddress');
  const lines = ['StreetName', 'CityName', 'CountrySubentity'].map((part) => txt(address, part));
  return {
    nume: nameOf(party),
    cif: companyCode(party),
    adresa: lines.filter(Boolean).join(', '),
    tara: txt(address, 'Country', 'IdentificationCode'),
  };
}

function nameOf(party: XmlElement | undefined): string {
  return txt(party, 'PartyLegalEntity', 'RegistrationName') || txt(party, 'PartyName', 'Name');
}

/**
 * Where the company's code belongs some write the number in the trade register, or that of a private person. A code
 * of another country stays as it is.
 */
function companyCode(party: XmlElement | undefined): string {
  const schemes = all(party, 'PartyTaxScheme').map((scheme) => cuiCanonic(txt(scheme, 'CompanyID')));
  const [first = ''] = schemes;
  if (/^[A-Z]{2}/i.test(first) || (schemes.length === 1 && isCode(first))) return first;
  const legal = cuiCanonic(txt(party, 'PartyLegalEntity', 'CompanyID'));
  return isCode(legal) ? legal : first;
}

const isCode = (text: string) => /^\d{2,10}$/.test(text);

/* Reading of elements; each name leads one level down. */

function child(element: XmlElement | undefined, name: string): XmlElement | undefined {
  return element?.children.find((one) => localName(one) === name);
}

function all(element: XmlElement | undefined, name: string): XmlElement[] {
  return element?.children.filter((one) => localName(one) === name) ?? [];
}

/** "" where the last name is missing, or repeated: then none of them is the value. */
function txt(element: XmlElement | undefined, ...path: string[]): string {
  const last = path.at(-1) ?? '';
  const found = all(path.slice(0, -1).reduce<XmlElement | undefined>(child, element), last);
  return found.length === 1 ? found[0]!.text : '';
}

function num(element: XmlElement | undefined, ...path: string[]): number {
  return numberOf(txt(element, ...path));
}

/** Some write a decimal comma. */
function numberOf(text: string | undefined): number {
  return leadingNumber(text?.replace(',', '.'));
}

function textsOf(elements: XmlElement[]): string[] {
  return elements.map(({ text }) => text).filter(Boolean);
}

function firstOf(elements: XmlElement[], ...path: string[]): string {
  return elements.map((element) => txt(element, ...path)).find(Boolean) ?? '';
}

function localName({ name }: XmlElement): string {
  return name.slice(name.indexOf(':') + 1);
}
