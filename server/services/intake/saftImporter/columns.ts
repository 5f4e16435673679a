import { round2 } from '../../../utils/money.ts';
import { leadingNumber } from '../../../utils/numbers.ts';
import type { Column } from './records.ts';

/** The tax authority takes 256 letters, some of them written as references. Lines repeat the texts of what they stand in. */
const longestText = 500;

/** Text as written, cut where its column ends: a program's overlong code must not stop the import. */
export function text(path: string, length = longestText, absent = ''): Column {
  return one(path, (written) => cut(written, length) || absent);
}

/** Some programs put blanks into transaction ids, and not the same ones everywhere. */
export function transactionId(path: string): Column {
  return one(path, (written) => cut(written.replace(/[ \t\u00a0]+/g, ''), 100));
}

/** Some programs write a time or a time zone behind the date: a document has a day. */
export function day(path: string): Column {
  return one(path, (written) => cut(written.replace(/^(\d{4}-\d\d-\d\d)\D.*$/, '$1'), 30));
}

export function amount(path: string): Column {
  return (slotOf, unread) => {
    const slot = slotOf(path);
    return (texts) => {
      const written = texts[slot] ?? '';
      const number = Number(written);
      if (Number.isFinite(number)) return number;
      if (!isAmount(written)) unread(path, written);
      return decimalNumber(written);
    };
  };
}

/** Some programs write "1 190,55". Where there is a point or a second comma, a comma ends the number. */
export function decimalNumber(written: string): number {
  if (!foreignSigns.test(written)) return leadingNumber(written);
  const joined = written.replace(/(?<=\d)\s+(?=\d)/g, '');
  return leadingNumber(/^[^.,]*,[^.,]*$/.test(joined) ? joined.replace(',', '.') : joined);
}

const foreignSigns = /[,\s]/;

/** Whether nothing but a number was meant and read: neither "O2400", which is 0, nor "1.190,55", which is 1.19. */
export function isAmount(written: string): boolean {
  const joined = written.replace(/(?<=\d)\s+(?=\d)/g, '');
  const [, rest] = /^\s*[-+]?(?:\d+(?:[.,]\d*)?|[.,]\d+)(.*)$/s.exec(joined) ?? [];
  return written.trim() === '' || (rest !== undefined && !/\d/.test(rest));
}

/** For columns that hold whole numbers. */
export function whole(path: string): Column {
  return one(path, wholeNumber);
}

export function wholeNumber(written: string): number {
  const number = Math.round(leadingNumber(written));
  return Math.abs(number) <= 2 ** 31 - 1 ? number : 0;
}

/** A rate that is not declared, or declared as 0, is 1. */
export function exchangeRate(path: string): Column {
  return one(path, (written) => decimalNumber(written) || 1);
}

/** A share such as 0.19 is a percentage too. */
export function percentage(path: string): Column {
  return one(path, (written) => normalizeTaxPct(decimalNumber(written)));
}

export function normalizeTaxPct(value: number): number {
  return value > 0 && value < 1 ? round2(value * 100) : value;
}

/** Reads the column from the second group when the first holds nothing at all. */
export function eitherOf(
  first: string,
  second: string,
  field: string,
  column: (path: string) => Column,
): Column {
  return (slotOf, unread) => {
    const group = ['Amount', 'CurrencyCode', 'CurrencyAmount', 'ExchangeRate'].map((name) =>
      slotOf(`${first}/${name}`),
    );
    const ofFirst = column(`${first}/${field}`)(slotOf, unread);
    const ofSecond = column(`${second}/${field}`)(slotOf, unread);
    return (texts) => (group.some((slot) => texts[slot] !== '') ? ofFirst(texts) : ofSecond(texts));
  };
}

function one(path: string, convert: (written: string) => string | number): Column {
  return (slotOf) => {
    const slot = slotOf(path);
    return (texts) => convert(texts[slot] ?? '');
  };
}

/** Never inside a surrogate pair. */
function cut(written: string, length: number): string {
  if (written.length <= length) return written;
  const half = /[\ud800-\udbff]/.test(written[length - 1] ?? '');
  return written.slice(0, half ? length - 1 : length);
}
