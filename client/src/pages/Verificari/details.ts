import type { StoredResult } from '../../../../contract/results.ts';

/** What the page reads out of a result, once. */
export interface Readings {
  /** Its title among others of the same rule. */
  _label: string;
  /** The details without their markers. */
  _detaliiText: string;
  /** The account whose partners can be compared with an analytic balance. */
  _compare: { type: string; accountId: string; balanceType: string } | null;
  /** The supplier whose payments can be set beside the journal. */
  _payDetail: string | null;
  /** The part of the details that stands in the row. */
  lead: string;
  /** Tables, lists, possible causes: they open below it. */
  more: string;
  moreLabel: string;
}

const compareMarker = /<!--COMPARE:(\w+):(\w+)(?::(\w+))?-->/;
const paymentMarker = /<!--PAYDETAIL:([^>]+)-->/;

/**
 * Some details end in a marker, which tells what else the result can show. The readings are added to the
 * rows themselves: copies of 20,000 would take half a second.
 */
export function parseDetailMarkers<Row extends StoredResult>(rows: readonly Row[]): (Row & Readings)[] {
  return rows.map((row) => {
    const detalii = row.detalii ?? '';
    const compare = compareMarker.exec(detalii);
    const payment = paymentMarker.exec(detalii);
    const withoutCompare = compare ? textBefore('<!--COMPARE', detalii) : detalii;
    const _detaliiText = payment ? textBefore('<!--PAYDETAIL', withoutCompare || detalii) : withoutCompare;
    const [, type = '', accountId = '', balanceType = 'sf'] = compare ?? [];
    const { lead, more, moreLabel } = splitDetails(_detaliiText);
    const readings: Readings = {
      _label: row.regula.slice(row.regula.indexOf(':') + 1).trim(),
      _detaliiText,
      _compare: compare && { type, accountId, balanceType },
      _payDetail: payment?.[1] ?? null,
      lead,
      more,
      moreLabel,
    };
    return Object.assign(row, readings);
  });
}

function textBefore(marker: string, text: string): string {
  return (text.split(marker, 1)[0] ?? '').trim();
}

const tipsStart = '<div class="cv-tips"';
const block = /<(?:ul|div|table|details)\b/i;
export const hasBlocks = (html: string) => block.test(html);
const firstBreak = /\n|<(?:br|ul|div|table|details)\b/i;

function splitDetails(text: string): Pick<Readings, 'lead' | 'more' | 'moreLabel'> {
  const folded = /^<details[^>]*><summary[^>]*>(.*?)<\/summary>/s.exec(text);
  if (folded) {
    const more = text.slice(folded[0].length).replace('</details>', '');
    return { lead: '', more, moreLabel: folded[1] ?? '' };
  }
  const tipsAt = text.indexOf(tipsStart);
  const said = tipsAt < 0 ? text : text.slice(0, tipsAt);
  const isShort = said.length <= 300 && !hasBlocks(said);
  const end = isShort ? -1 : said.search(firstBreak);
  const lead = end < 0 ? said : said.slice(0, end);
  const more = text.slice(lead.length).replace(/^(?:\s|<br\s*\/?>)+/i, '');
  const moreLabel = more.startsWith(tipsStart) ? 'Posibile cauze și soluții' : 'Toate detaliile';
  return { lead: lead.trim(), more, moreLabel };
}
