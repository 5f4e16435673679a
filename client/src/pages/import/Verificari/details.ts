import type { AdvisedResult, CompactResultsPage } from '../../../../../contract/importViews.ts';
import { wholeResults } from '../../../parts/checkResults.ts';

export type CheckRow = AdvisedResult & Readings;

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
 * Every result whole, with what the page reads out of it. Some details end in a marker, which tells what
 * else the result can show.
 */
export function parseDetailMarkers(data: CompactResultsPage['data']): CheckRow[] {
  return wholeResults(data).map((result) => ({ ...result, ...readingsOf(result) }));
}

function readingsOf({ regula, detalii, sfaturi }: AdvisedResult): Readings {
  const text = detalii ?? '';
  const compare = compareMarker.exec(text);
  const payment = paymentMarker.exec(text);
  const withoutCompare = compare ? textBefore('<!--COMPARE', text) : text;
  const _detaliiText = payment ? textBefore('<!--PAYDETAIL', withoutCompare || text) : withoutCompare;
  const [, type = '', accountId = '', balanceType = 'sf'] = compare ?? [];
  return {
    _label: regula.slice(regula.indexOf(':') + 1).trim(),
    _detaliiText,
    _compare: compare && { type, accountId, balanceType },
    _payDetail: payment?.[1] ?? null,
    ...splitDetails(_detaliiText, sfaturi),
  };
}

function textBefore(marker: string, text: string): string {
  return (text.split(marker, 1)[0] ?? '').trim();
}

const block = /<(?:ul|div|table|details)\b/i;
export const hasBlocks = (html: string) => block.test(html);
const firstBreak = /\n|<(?:br|ul|div|table|details)\b/i;

function splitDetails(text: string, advice: string): Pick<Readings, 'lead' | 'more' | 'moreLabel'> {
  const folded = /^<details[^>]*><summary[^>]*>(.*?)<\/summary>/s.exec(text);
  if (folded) {
    const more = text.slice(folded[0].length).replace('</details>', '');
    return { lead: '', more, moreLabel: folded[1] ?? '' };
  }
  const isShort = text.length <= 300 && !hasBlocks(text);
  const end = isShort ? -1 : text.search(firstBreak);
  const lead = end < 0 ? text : text.slice(0, end);
  const rest = text.slice(lead.length).replace(/^(?:\s|<br\s*\/?>)+/i, '');
  return {
    lead: lead.trim(),
    more: rest + advice,
    moreLabel: rest === '' ? 'Posibile cauze și soluții' : 'Toate detaliile',
  };
}
