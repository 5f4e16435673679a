/**
 * Parts of an address are written in many ways ("Str. Unirii", "UNIRII"; "B3", "BIII"). Those of one value
 * share a key.
 */

/** Words for a kind of street. "Aleea X" and "Strada X" fall together, which full addresses tell apart. */
const STRADA_TIP = new Set(
  `str strada bd bdul bld blv blvd bul bulevard bulevardul sos soseaua calea intr intrarea aleea pta piata spl splai
  splaiul drumul fdt fundatura fundacul prel prelungirea`.split(/\s+/),
);

export function stradaKey(text: string): string {
  const words = text
    .toLowerCase()
    .replace(/[șş]/g, 's')
    .replace(/[țţ]/g, 't')
    .replace(/ă/g, 'a')
    // "Împăratul" is also written "Imparatul", but "Brîncoveanu" is "Brâncoveanu".
    .replace(/(?<![a-zâî])î/g, 'i')
    .replace(/[âî]/g, 'a')
    .replace(/[^a-z0-9]+/g, ' ')
    .trim()
    .replace(/^b dul\b/, 'bdul')
    .split(' ');
  while (words.length > 1 && STRADA_TIP.has(words[0] ?? '')) words.shift();
  return words.join(' ');
}

/** Of a number, block, staircase or flat. */
export function adrValoareKey(text: string): string {
  return text
    .toLowerCase()
    .replace(/[șş]/g, 's')
    .replace(/[țţ]/g, 't')
    .replace(/[ăâî]/g, 'a')
    .replace(/[^a-z0-9]+/g, ' ')
    .trim()
    .replace(/^(bloc|bl|scara|sc|apartament|apart|apt|ap|nr) /, '')
    .replace(/(?<=[a-z])(?=\d)|(?<=\d)(?=[a-z])/g, ' ')
    .split(' ')
    .map(romanAsNumber)
    .join(' ')
    .replace(/ +/g, ' ')
    .trim();
}

function romanAsNumber(word: string): string {
  const [, letter = '', roman = ''] = /^([a-hj-uwyz]?)([ivx]{2,})$/.exec(word) ?? [];
  const value = romanToInt(roman);
  return value === 0 ? word : `${letter} ${value}`.trim();
}

const romanDigits: Record<string, number> = { i: 1, v: 5, x: 10 };

/** 0 for what is no number from 1 to 40. */
export function romanToInt(text: string): number {
  const digits = [...text].map((letter) => romanDigits[letter] ?? 0);
  const total = digits.reduce((sum, digit, i) => sum + (digit < (digits[i + 1] ?? 0) ? -digit : digit), 0);
  return total >= 1 && total <= 40 ? total : 0;
}
