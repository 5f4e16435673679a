import { counted } from '../../../../contract/counts.ts';
import {
  drawTable,
  ensureSpace,
  fittingSize,
  heading,
  heightOf,
  hLine,
  moveDown,
  paragraph,
  type Pdf,
  pdfPalette,
  roundRect,
  write,
} from '../../../base/documents/pdf.ts';
import { withShownDays } from '../../../utils/clock.ts';
import { type Company, type ConnectionsSummary, type RegisterSummary, standingOf } from './companyReport.ts';

/* What a company is: its status, what the registries hold of it, whom it is linked with. */

interface Look {
  fill: string;
  border: string;
  text: string;
}

const looks = {
  green: { fill: '#f0fdf4', border: '#86efac', text: '#166534' },
  orange: { fill: '#fffbeb', border: '#fcd34d', text: '#92400e' },
  red: { fill: '#fef2f2', border: '#fca5a5', text: '#991b1b' },
  grey: { fill: '#f9fafb', border: '#e5e7eb', text: '#6b7280' },
} satisfies Record<string, Look>;

export function drawStatus(pdf: Pdf, company: Company): void {
  const yesOrNo = (status: boolean) => (status ? 'DA' : 'NU');
  const badges: [label: string, value: string, look: Look][] = [
    [
      'Stare',
      stateWithoutDay(company.state),
      company.isActive === false ? looks.red : company.isActive ? looks.green : looks.grey,
    ],
    ['TVA', yesOrNo(company.isVatPayer), company.isVatPayer ? looks.green : looks.grey],
    ['TVA Încasare', yesOrNo(company.isOnCashVat), company.isOnCashVat ? looks.orange : looks.grey],
    ['Inactiv', yesOrNo(company.isInactive), company.isInactive ? looks.red : looks.green],
    ['e-Factura', yesOrNo(company.hasEInvoices), company.hasEInvoices ? looks.green : looks.grey],
  ];
  const { doc } = pdf;
  const top = doc.y;
  const gap = 8;
  const others = (pdf.width - 5 * gap) / 6;
  let x = pdf.left;
  for (const [place, [label, value, look]] of badges.entries()) {
    // The state is a text, and gets what the others leave.
    const width = place === 0 ? pdf.width - (badges.length - 1) * (others + gap) : others;
    doc.lineWidth(0.75).roundedRect(x, top, width, 36, 4).fillAndStroke(look.fill, look.border);
    const room = width - 12;
    write(pdf, label.toUpperCase(), x + 6, top + 7, { size: 7, colour: pdfPalette.gray500, width: room });
    const size = fittingSize(pdf, value, 10, room);
    write(pdf, value, x + 6, top + 18 + (10 - size) / 2, { face: 'Bold', size, colour: look.text });
    x += width + gap;
  }
  doc.y = top + 36 + 8;
}

/** "INREGISTRAT din data 12.03.2010" is "INREGISTRAT". */
const stateWithoutDay = (state: string) => state.replace(/\s+din data\b.*$/i, '');

export function drawDetails(pdf: Pdf, { details }: Company): void {
  title(pdf, 'Detalii firmă', details.length * 20 + 30);
  for (const [label, value] of details) drawRow(pdf, label, [withShownDays(value)]);
}

export function drawRegister(pdf: Pdf, register: RegisterSummary): void {
  title(pdf, 'Date ONRC (Registrul Comerțului)', 120);
  drawPill(
    pdf,
    register.state.toUpperCase(),
    {
      active: looks.green,
      negative: looks.red,
      other: looks.orange,
    }[register.standing],
  );

  if (register.month) drawRow(pdf, 'Date ONRC din', [register.month]);
  drawRow(pdf, 'Sediu social', [register.office || '-']);
  drawRow(pdf, 'Cod ONRC', [
    register.number + (register.since ? `  (din ${withShownDays(register.since)})` : ''),
  ]);
  if (register.form) drawRow(pdf, 'Forma juridică', [register.form]);
  const people = register.people.map(
    ({ persoana_imputernicita: name, calitate }) => (name || '-') + (calitate ? ` (${calitate})` : ''),
  );
  if (people.length > 0) drawRow(pdf, 'Reprezentanți', firstOf(people, 10));
  const activities = register.activities.map(({ cod_caen, denumire_caen }) =>
    [cod_caen, denumire_caen].filter(Boolean).join(' - '),
  );
  if (activities.length > 0) drawRow(pdf, 'Coduri CAEN autorizate', firstOf(activities, 20));
}

/** The first lines of a list, and how many it has besides. */
function firstOf(lines: string[], most: number): string[] {
  return lines.length > most ? [...lines.slice(0, most), `… și încă ${lines.length - most}`] : lines;
}

export async function drawConnections(pdf: Pdf, connections: ConnectionsSummary): Promise<void> {
  const { firmCount, personCount, negativeCount, firms } = connections;
  title(pdf, 'Conexiuni cu alte firme (părți afiliate)', 90);
  const linked = counted(firmCount, 'altă firmă', 'alte firme');
  const through = counted(personCount, 'persoană', 'persoane');
  const told = `Prin administratorii comuni, firma este legată de ${linked}, prin ${through}.`;
  paragraph(pdf, told, { after: 6 });
  if (negativeCount > 0) {
    const verb = negativeCount === 1 ? 'are' : 'au';
    const warning = `${negativeCount} dintre firmele conectate ${verb} stare negativă (insolvență, radiere sau faliment).`;
    ensureSpace(pdf, 28);
    const top = pdf.doc.y;
    roundRect(pdf, pdf.left, top, pdf.width, 20, 4, looks.red.fill);
    write(pdf, warning, pdf.left + 8, top + 5, {
      face: 'Bold',
      colour: pdfPalette.danger,
      width: pdf.width - 16,
    });
    pdf.doc.y = top + 26;
  }
  const colours = { active: pdfPalette.success, negative: pdfPalette.danger, other: pdfPalette.gray500 };
  await drawTable(pdf, {
    greyHead: true,
    size: 8,
    columns: [
      { header: 'CUI', width: 90 },
      { header: 'Denumire', wrap: true },
      { header: 'Stare ONRC', width: 150, wrap: true },
    ],
    rows: firms.map((firm) => [
      firm.cui || '-',
      firm.denumire || '-',
      { text: firm.stare || '-', face: 'Bold', colour: colours[standingOf(firm)] },
    ]),
  });
}

function drawPill(pdf: Pdf, text: string, look: Look): void {
  const { doc, left } = pdf;
  const style = { face: 'Bold', size: 8 } as const;
  doc.font('Bold').fontSize(style.size);
  const width = Math.min(pdf.width, doc.widthOfString(text) + 16);
  doc.lineWidth(0.75).roundedRect(left, doc.y, width, 18, 9).fillAndStroke(look.fill, look.border);
  write(pdf, text, left + 8, doc.y + 5, { ...style, colour: look.text, width: width - 15.9 });
  doc.y += 24;
}

/** The title of a section, on the page where this much of the section stands as well. */
export function title(pdf: Pdf, text: string, room: number): void {
  ensureSpace(pdf, room);
  if (pdf.doc.y > pdf.top) moveDown(pdf, 6);
  heading(pdf, text, 13);
}

/** A label beside its values, each on a line of its own. */
function drawRow(pdf: Pdf, label: string, values: string[]): void {
  const { doc, left, width } = pdf;
  const labelWidth = 140;
  const style = { size: 9, width: width - labelWidth };
  const height = values.reduce((sum, value) => sum + heightOf(pdf, value, style), 0) + 4;
  ensureSpace(pdf, Math.max(14, height));
  const top = doc.y;
  const labelStyle = { face: 'Bold', colour: pdfPalette.gray500, width: labelWidth - 8 } as const;
  write(pdf, label, left, top + 2, labelStyle);
  doc.y = top + 2;
  for (const value of values)
    paragraph(pdf, value, { ...style, indent: labelWidth, colour: pdfPalette.gray800 });
  doc.y = Math.max(top + 14, doc.y + 2);
  hLine(pdf, 2);
}
