/** How a cell looks. Colours are written as on the web: "#dc2626". */
export interface CellStyle {
  bold?: boolean;
  italic?: boolean;
  size?: number;
  colour?: string;
  fill?: string;
  align?: 'left' | 'center' | 'right';
  /** Long text takes several lines instead of running on over its neighbours. */
  wrap?: boolean;
  /** In signs, from the edge where the text begins. */
  indent?: number;
  format?: Format;
}

/** A name of the house, or a format as the spreadsheet writes it: `0"%"`. */
export type Format = keyof typeof formats | (string & {});

const formats = {
  amount: '#,##0.00',
  whole: '#,##0',
  percent: '0.00"%"',
  date: 'dd.mm.yyyy',
  dateTime: 'dd.mm.yyyy hh:mm',
};

/** The format as the spreadsheet writes it. */
export function codeOf(format: Format): string {
  return Object.hasOwn(formats, format) ? formats[format as keyof typeof formats] : format;
}

/** The styles that a workbook uses, each once, by the number that cells know them by. */
export function styleBook() {
  const numbers = new Map<string, number>();
  // Most cells share the style of their column.
  const known = new WeakMap<CellStyle, number>();
  const fonts = numbered('<font><sz val="11"/><name val="Calibri"/><family val="2"/></font>');
  const fills = numbered(
    '<fill><patternFill patternType="none"/></fill>',
    '<fill><patternFill patternType="gray125"/></fill>',
  );
  const numberFormats = numbered();
  // A row of several lines reads from its top.
  const cells = numbered(
    '<xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0" applyAlignment="1"><alignment vertical="top"/></xf>',
  );

  return {
    numberOf(style: CellStyle | undefined): number {
      if (!style) return 0;
      const number = known.get(style) ?? numberOfLook(style);
      known.set(style, number);
      return number;
    },
    xml: () =>
      '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n' +
      '<styleSheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main">' +
      numberFormats.xml('numFmts') +
      fonts.xml('fonts') +
      fills.xml('fills') +
      '<borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders>' +
      '<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>' +
      cells.xml('cellXfs') +
      '<cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles></styleSheet>',
  };

  function numberOfLook(style: CellStyle): number {
    const key = JSON.stringify(style);
    const number = numbers.get(key) ?? cells.add(cellFormat(style));
    numbers.set(key, number);
    return number;
  }

  function cellFormat({
    bold,
    italic,
    size = 11,
    colour,
    fill,
    align,
    wrap,
    indent,
    format,
  }: CellStyle): string {
    const font = fonts.add(
      `<font>${bold ? '<b/>' : ''}${italic ? '<i/>' : ''}<sz val="${size}"/>` +
        `${colour ? `<color rgb="${argb(colour)}"/>` : ''}<name val="Calibri"/><family val="2"/></font>`,
    );
    const background = fill
      ? fills.add(
          `<fill><patternFill patternType="solid"><fgColor rgb="${argb(fill)}"/><bgColor indexed="64"/></patternFill></fill>`,
        )
      : 0;
    const alignment =
      `<alignment vertical="${align === 'center' ? 'center' : 'top'}"${align ? ` horizontal="${align}"` : ''}` +
      `${wrap ? ' wrapText="1"' : ''}${indent ? ` indent="${indent}"` : ''}/>`;
    return (
      `<xf numFmtId="${format ? numberFormat(format) : 0}" fontId="${font}" fillId="${background}" borderId="0" xfId="0"` +
      ` applyNumberFormat="1" applyFont="1" applyFill="1" applyAlignment="1">${alignment}</xf>`
    );
  }

  /** Numbers below 164 belong to the formats that every spreadsheet has built in. */
  function numberFormat(format: Format): number {
    const text = escapeXml(codeOf(format));
    const known = numberFormats.entries.findIndex((entry) => entry.endsWith(` formatCode="${text}"/>`));
    if (known >= 0) return 164 + known;
    return (
      164 +
      numberFormats.add(`<numFmt numFmtId="${164 + numberFormats.entries.length}" formatCode="${text}"/>`)
    );
  }
}

/** Text inside an element or a quoted attribute. */
export function escapeXml(text: string): string {
  return /[&<>"]/.test(text)
    ? text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')
    : text;
}

function argb(colour: string): string {
  return `FF${colour.replace('#', '').toUpperCase()}`;
}

function numbered(...entries: string[]) {
  return {
    entries,
    add(entry: string): number {
      const known = entries.indexOf(entry);
      return known >= 0 ? known : entries.push(entry) - 1;
    },
    xml: (name: string) =>
      entries.length > 0 ? `<${name} count="${entries.length}">${entries.join('')}</${name}>` : '',
  };
}
