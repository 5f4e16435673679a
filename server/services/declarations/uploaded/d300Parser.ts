import { d300Rows } from '../../../data/d300Rows.ts';
import { round2 } from '../../../utils/money.ts';
import { leadingNumber, leadingWholeNumber } from '../../../utils/numbers.ts';
import { parseXmlTree, smallXml, type XmlElement } from '../../../base/files/xmlTree.ts';

/** One VAT return (D300), flat, as it is stored with its comparison. */
export interface D300Record {
  /** A number where the file holds it as an element of digits. */
  cui: string | number;
  den: string | number;
  luna: number;
  an: number;
  /** L for a month, T a quarter, S half a year, A a year. */
  tip_decont?: string;
  baza_livr_19: number;
  tva_livr_19: number;
  baza_livr_9: number;
  tva_livr_9: number;
  baza_livr_5: number;
  tva_livr_5: number;
  total_baza_livr: number;
  total_tva_livr: number;
  baza_achiz_19: number;
  tva_achiz_19: number;
  baza_achiz_9: number;
  tva_achiz_9: number;
  baza_achiz_5: number;
  tva_achiz_5: number;
  total_baza_achiz: number;
  total_tva_achiz: number;
  tva_de_plata: number;
  tva_de_rambursat: number;
  pro_rata: number;
  regularizari: number;
  /** By row of the form: "9", "5.1", "12.3". */
  rows: Record<string, D300Row>;
}

/** The base stands in the form's first column, the VAT in its second. */
export interface D300Row {
  c1?: number;
  baza?: number;
  c2?: number;
  tva?: number;
}

/** A D300 whose text comes in pieces. */
export async function readD300Xml(xmlContent: AsyncIterable<string>): Promise<D300Record> {
  return parseD300Xml(await smallXml(xmlContent));
}

/**
 * Reads a D300 as the official form writes it (attributes of the root) or as accounting programs
 * export it: under several names, as attributes or elements, at most one level further down.
 */
export function parseD300Xml(xmlContent: string): D300Record {
  const document = parseXmlTree(xmlContent);
  const declaration = findDeclaration(document);
  const inside = singleChildren(declaration).filter((child) => !isLeaf(child));
  const text = (longest: number, ...names: string[]) => {
    const value = getVal(declaration, inside, names) ?? '';
    return typeof value === 'string' ? value.slice(0, longest) : value;
  };
  const number = (...names: string[]) => parseNum(getVal(declaration, inside, names));
  const whole = (...names: string[]) =>
    leadingWholeNumber(String(getVal(declaration, inside, names) ?? '')) ?? 0;

  const kind = String(text(20, 'tip_decont', '@tip_decont'));

  const rows = scanRowAttributes(declaration);
  if (Object.keys(rows).length > mostRows) throw new Error('Declarația are prea multe rânduri');

  const record: D300Record = {
    cui: text(20, 'cui', '@cui'),
    den: text(255, 'den', '@den', 'denumire', '@denumire'),
    luna: whole('luna', '@luna', 'month', '@month'),
    an: whole('an', '@an', 'year', '@year'),
    ...(kind && { tip_decont: kind }),
    baza_livr_19: number('bazaLivr19', 'R1_C2', 'baza_livr_19', '@bazaLivr19'),
    tva_livr_19: number('tvaLivr19', 'R1_C3', 'tva_livr_19', '@tvaLivr19'),
    baza_livr_9: number('bazaLivr9', 'R2_C2', 'baza_livr_9', '@bazaLivr9'),
    tva_livr_9: number('tvaLivr9', 'R2_C3', 'tva_livr_9', '@tvaLivr9'),
    baza_livr_5: number('bazaLivr5', 'R3_C2', 'baza_livr_5', '@bazaLivr5'),
    tva_livr_5: number('tvaLivr5', 'R3_C3', 'tva_livr_5', '@tvaLivr5'),
    total_baza_livr: number('totalBazaLivr', 'totalBazaL', 'total_baza_livr'),
    total_tva_livr: number('totalTvaLivr', 'totalTvaL', 'total_tva_livr', 'tvaColectata'),
    baza_achiz_19: number('bazaAchiz19', 'R10_C2', 'baza_achiz_19', '@bazaAchiz19'),
    tva_achiz_19: number('tvaAchiz19', 'R10_C3', 'tva_achiz_19', '@tvaAchiz19'),
    baza_achiz_9: number('bazaAchiz9', 'R11_C2', 'baza_achiz_9', '@bazaAchiz9'),
    tva_achiz_9: number('tvaAchiz9', 'R11_C3', 'tva_achiz_9', '@tvaAchiz9'),
    baza_achiz_5: number('bazaAchiz5', 'R12_C2', 'baza_achiz_5', '@bazaAchiz5'),
    tva_achiz_5: number('tvaAchiz5', 'R12_C3', 'tva_achiz_5', '@tvaAchiz5'),
    total_baza_achiz: number('totalBazaAchiz', 'totalBazaA', 'total_baza_achiz'),
    total_tva_achiz: number('totalTvaAchiz', 'totalTvaA', 'total_tva_achiz', 'tvaDeductibila'),
    tva_de_plata: number('tvaPlata', 'tvaDePlata', 'tva_de_plata', '@tvaDePlata'),
    tva_de_rambursat: number('tvaRambursat', 'tvaDeRambursat', 'tva_de_rambursat', '@tvaDeRambursat'),
    pro_rata: number('proRata', 'pro_rata', '@proRata'),
    regularizari: number('regularizari', '@regularizari'),
    rows,
  };
  completeTotals(record);
  deepScanD300(declaration, record);
  return record;
}

/** The form has some two hundred. All of them are stored, and looked through again and again. */
const mostRows = 1000;

/** Under any other name the root is one level down, where the look-ups still find its fields. */
function findDeclaration(root: XmlElement): XmlElement {
  const known = ['declaratie300', 'Declaratie300', 'decont', 'Decont'].includes(root.name);
  return known && !isLeaf(root) ? root : { name: '', attributes: {}, children: [root], text: '' };
}

/** The first of the names (`@` marks an attribute) that the record carries, else one of the elements inside it. */
function getVal(record: XmlElement, inside: XmlElement[], names: string[]): string | number | undefined {
  for (const name of names) {
    const value = valueOf(record, name);
    if (value !== undefined && value !== '') return value;
  }
  for (const name of names) {
    for (const child of inside) {
      const value = valueOf(child, name);
      if (value !== undefined) return value;
    }
  }
  return undefined;
}

/** An element that occurs several times is no field. */
function singleChildren(record: XmlElement): XmlElement[] {
  return [...fieldsOf(record).values()].filter((child) => child !== null);
}

/** The children by name, null where there are several. Dozens of names are looked up in them. */
function fieldsOf(record: XmlElement): Map<string, XmlElement | null> {
  let fields = knownFields.get(record);
  if (!fields) {
    fields = new Map();
    for (const child of record.children) fields.set(child.name, fields.has(child.name) ? null : child);
    knownFields.set(record, fields);
  }
  return fields;
}

const knownFields = new WeakMap<XmlElement, Map<string, XmlElement | null>>();

function valueOf(record: XmlElement, name: string): string | number | undefined {
  if (name.startsWith('@')) return record.attributes[name.slice(1)];
  const element = fieldsOf(record).get(name);
  if (!element) return undefined;
  const number = Number(element.text);
  return element.text !== '' && String(number) === element.text ? number : element.text;
}

/** A comma counts as a point, blanks between thousands are dropped. */
function parseNum(value: string | number | undefined): number {
  return leadingNumber(
    String(value ?? '')
      .replaceAll(',', '.')
      .replace(/\s/g, ''),
  );
}

/** R, the row with its sub-rows, and the column: R9_1, R5_1_2. */
const ROW_RE = /^R(\d+(?:_\d+)*)_([12])$/;

function scanRowAttributes(record: XmlElement, rows: D300Record['rows'] = {}): D300Record['rows'] {
  for (const [name, value] of Object.entries(record.attributes)) addCell(rows, name, value);
  for (const child of record.children) {
    if (!addCell(rows, child.name.replace(/^_/, ''), child.text)) scanRowAttributes(child, rows);
  }
  return rows;
}

function addCell(rows: D300Record['rows'], name: string, value: string): boolean {
  const [, row, column] = ROW_RE.exec(name) ?? [];
  if (row === undefined) return false;
  const amount = parseNum(value);
  const cells = column === '1' ? { c1: amount, baza: amount } : { c2: amount, tva: amount };
  const id = elements.get(row) ?? row.replaceAll('_', '.');
  rows[id] = { ...rows[id], ...cells };
  return true;
}

/** Those rows that the XML has under another number. */
const elements = new Map(
  d300Rows.flatMap(({ element, writtenAs }) => (writtenAs ? [[writtenAs, element]] : [])),
);

/** A return that was stored before all its rows were known, with these at their places. */
export function withKnownRows(record: D300Record): D300Record {
  const rows = Object.entries(record.rows).map(([row, cells]) => [elements.get(row) ?? row, cells] as const);
  return { ...record, rows: Object.fromEntries(rows) };
}

/** A total that the file does not give is the sum of its rates, else of the form's rows. */
function completeTotals(record: D300Record): void {
  record.total_baza_livr ||= round2(record.baza_livr_19 + record.baza_livr_9 + record.baza_livr_5);
  record.total_tva_livr ||= round2(record.tva_livr_19 + record.tva_livr_9 + record.tva_livr_5);
  record.total_baza_achiz ||= round2(record.baza_achiz_19 + record.baza_achiz_9 + record.baza_achiz_5);
  record.total_tva_achiz ||= round2(record.tva_achiz_19 + record.tva_achiz_9 + record.tva_achiz_5);

  const sum = (column: 'baza' | 'tva', first: number, last: number) =>
    round2(
      Object.entries(record.rows)
        .filter(([row]) => leadingNumber(row) >= first && leadingNumber(row) <= last)
        .reduce((total, [, cells]) => total + (cells[column] ?? 0), 0),
    );
  record.total_baza_livr ||= sum('baza', 1, 16);
  record.total_tva_livr ||= sum('tva', 1, 16);
  record.total_baza_achiz ||= sum('baza', 20, 35);
  record.total_tva_achiz ||= sum('tva', 20, 35);
}

type VatField = 'total_tva_livr' | 'total_tva_achiz' | 'tva_de_plata' | 'tva_de_rambursat';

/** The last resort: whatever is named like collected or deductible VAT, VAT to pay or to refund. */
function deepScanD300(declaration: XmlElement, record: D300Record): void {
  if (record.total_baza_livr || record.total_tva_livr || record.total_baza_achiz) return;
  scan(declaration);

  function scan(element: XmlElement): void {
    for (const [name, value] of Object.entries(element.attributes)) take(name, value);
    for (const child of element.children) {
      if (isLeaf(child)) take(child.name, child.text);
      else scan(child);
    }
  }

  function take(name: string, value: string): void {
    const field = vatFieldOf(name.toLowerCase());
    if (field && record[field] === 0) record[field] = parseNum(value);
  }
}

function vatFieldOf(name: string): VatField | null {
  const has = (...parts: string[]) => parts.every((part) => name.includes(part));
  if (has('colectat') || has('tva', 'livr')) return 'total_tva_livr';
  if (has('deductibil') || has('tva', 'achiz')) return 'total_tva_achiz';
  if (has('plata', 'tva')) return 'tva_de_plata';
  if (has('ramburs')) return 'tva_de_rambursat';
  return null;
}

function isLeaf(element: XmlElement): boolean {
  return element.children.length === 0 && Object.keys(element.attributes).length === 0;
}
