/**
 * Whether a VAT number, without the letters of its country, can be one of that member state: the tax authority takes no
 * other in a D390. Greece is EL, Northern Ireland XI.
 */
export function isVatNumber(country: string, number: string): boolean {
  return (kinds[country] ?? []).some(([form, isRight]) => form.test(number) && isRight(number));
}

/** How a country writes such numbers, and whether the signs of one go together. */
type Kind = [form: RegExp, isRight: (number: string) => boolean];

const everySecond = [1, 2, 1, 2, 1, 2, 1, 2, 1, 2, 1];

const kinds: Record<string, Kind[]> = {
  AT: [[/^U\d{8}$/, (number) => (figures(number.slice(1), [1, 2, 1, 2, 1, 2, 1, 1]) + 4) % 10 === 0]],
  BE: [[/^[01]\d{9}$/, (number) => 97 - (part(number, 0, 8) % 97) === part(number, 8)]],
  BG: [
    [/^\d{9}$/, inTwoTries([1, 2, 3, 4, 5, 6, 7, 8], [3, 4, 5, 6, 7, 8, 9, 10])],
    // Persons, foreigners, others.
    [/^\d{10}$/, (number) => isBorn(number, 0, 20, 40) && endsBulgarianPerson(number)],
    [/^\d{10}$/, endsIn([21, 19, 17, 13, 11, 9, 7, 3, 1], (total) => total % 10)],
    [/^\d{10}$/, endsIn([4, 3, 2, 7, 6, 5, 4, 3, 2], (total) => lacking(total, 11))],
  ],
  CY: [[/^(?!12)[013-59]\d{7}[A-Z]$/, hasCypriotLetter]],
  CZ: [
    [/^[0-8]\d{7}$/, endsIn([8, 7, 6, 5, 4, 3, 2], (total) => (11 - (total % 11)) % 10)],
    [/^6\d{8}$/, endsIn([0, 8, 7, 6, 5, 4, 3, 2], (total) => ((total % 11) + 8) % 10)],
    // Persons born before 1954, and later.
    [/^([0-4]\d|5[0-3])\d{7}$/, (number) => isBorn(number, 0, 50)],
    [/^\d{10}$/, (number) => Number(number) % 11 === 0 && isBorn(number, 0, 20, 50, 70)],
  ],
  DE: [[/^[1-9]\d{8}$/, endsChain]],
  DK: [[/^[1-9]\d{7}$/, divides(11, [2, 7, 6, 5, 4, 3, 2, 1])]],
  EE: [[/^10\d{7}$/, divides(10, [3, 7, 1, 3, 7, 1, 3, 7, 1])]],
  EL: [[/^\d{9}$/, endsIn([256, 128, 64, 32, 16, 8, 4, 2], (total) => (total % 11) % 10)]],
  ES: [
    [/^[\dKLMXYZ]\d{7}[A-Z]$/, hasSpanishLetter],
    // Firms and bodies end in a digit, a letter, or either.
    [/^[A-HJUV]\d{8}$/, (number) => part(number, 8) === spanishCheck(number)],
    [/^[A-HNP-SW]\d{7}[A-J]$/, (number) => number[8] === 'JABCDEFGHI'[spanishCheck(number)]],
  ],
  FI: [[/^\d{8}$/, divides(11, [7, 9, 10, 5, 8, 4, 2, 1])]],
  FR: [
    [/^\d{11}$/, (number) => (part(number, 2) * 100 + 12) % 97 === part(number, 0, 2)],
    [/^(?!\d\d)[\dA-HJ-NP-Z]{2}\d{9}$/, hasFrenchKey],
  ],
  HR: [[/^\d{11}$/, endsChain]],
  HU: [[/^\d{8}$/, divides(10, [9, 7, 3, 1, 9, 7, 3, 1])]],
  IE: [
    [/^\d{7}[A-W][A-Z]?$/, hasIrishLetter],
    // Older ones have their first digit before a letter or sign.
    [
      /^[7-9][A-Z+*]\d{5}[A-W]$/,
      (number) => hasIrishLetter(`0${number.slice(2, 7)}${number.charAt(0)}${number.charAt(7)}`),
    ],
  ],
  // Before the last digit stands the office.
  IT: [[/^\d{7}(0(?!00)\d\d|100|12[01]|888|999)\d$/, (number) => figures(number, everySecond) % 10 === 0]],
  LT: [
    [/^\d{7}1\d$/, inTwoTries([1, 2, 3, 4, 5, 6, 7, 8], [3, 4, 5, 6, 7, 8, 9, 1])],
    [/^\d{10}1\d$/, inTwoTries([1, 2, 3, 4, 5, 6, 7, 8, 9, 1, 2], [3, 4, 5, 6, 7, 8, 9, 1, 2, 3, 4])],
  ],
  LU: [[/^\d{8}$/, (number) => part(number, 0, 6) % 89 === part(number, 6)]],
  LV: [
    [/^[4-9]\d{10}$/, (number) => weighed(number, [9, 1, 4, 8, 3, 10, 2, 5, 7, 6, 1]) % 11 === 3],
    // Persons by their birthday, and those whose number hides it.
    [/^[0-3]\d{10}$/, (number) => isDay(part(number, 2, 4), part(number, 0, 2))],
    [/^32\d{9}$/, () => true],
  ],
  MT: [[/^[1-9]\d{7}$/, (number) => 37 - (weighed(number, [3, 4, 6, 7, 8, 9]) % 37) === part(number, 6)]],
  NL: [
    [/^\d{9}B(?!00)\d\d$/, endsDutchFirm],
    // Persons: all signs as one number, in which letters count from 10 on.
    [
      /^\d{9}B(?!00|01|99)\d\d$/,
      (number) => BigInt(`2321${number.slice(0, 9)}11${number.slice(10)}`) % 97n === 1n,
    ],
  ],
  PL: [[/^\d{10}$/, endsIn([6, 5, 7, 2, 3, 4, 5, 6, 7], (total) => total % 11)]],
  PT: [[/^[1-9]\d{8}$/, endsIn([9, 8, 7, 6, 5, 4, 3, 2], (total) => lacking(total, 11) % 10)]],
  SE: [[/^\d{10}(0[1-9]|[1-8]\d|9[0-4])$/, (number) => figures(number, everySecond.slice(1)) % 10 === 0]],
  SI: [
    [/^[1-9]\d{7}$/, endsIn([8, 7, 6, 5, 4, 3, 2], (total) => (total % 11 ? lacking(total, 11) % 10 : NaN))],
  ],
  SK: [[/^[1-9]\d[2-47-9]\d{7}$/, (number) => Number(number) % 11 === 0]],
  XI: [
    // Older numbers, then newer ones; three more digits name a branch.
    [/^(?!0[1-9])\d{7}([0-8]\d|9[0-6])(\d{3})?$/, (number) => britishSum(number) % 97 === 0],
    [/^[1-9]\d{6}([0-8]\d|9[0-6])(\d{3})?$/, (number) => (britishSum(number) + 55) % 97 === 0],
    // Departments of the government, and health authorities.
    [/^(GD[0-4]|HA[5-9])\d\d$/, () => true],
  ],
};

const part = (number: string, start: number, end?: number) => Number(number.slice(start, end));

/** What a total lacks to the next multiple. */
const lacking = (total: number, modulus: number) => (modulus - (total % modulus)) % modulus;

/** The digits from the first on, each times its weight. */
function weighed(number: string, weights: readonly number[]): number {
  return weights.reduce((total, weight, place) => total + weight * Number(number[place]), 0);
}

/** The same, where both figures of a product above 9 are added. */
function figures(number: string, weights: readonly number[]): number {
  const products = weights.map((weight, place) => weight * Number(number[place]));
  return products.reduce((total, product) => total + (product > 9 ? product - 9 : product), 0);
}

function divides(modulus: number, weights: number[]) {
  return (number: string) => weighed(number, weights) % modulus === 0;
}

/** Whether the last digit follows from the others. */
function endsIn(weights: number[], digitOf: (total: number) => number) {
  return (number: string) => digitOf(weighed(number, weights)) === Number(number.at(-1));
}

/** Of eleven, the weights may leave a rest of ten, which is no digit: then others count. */
function inTwoTries(weights: number[], others: number[]) {
  return (number: string) => {
    const rest = weighed(number, weights) % 11;
    return (rest < 10 ? rest : (weighed(number, others) % 11) % 10) === Number(number.at(-1));
  };
}

/** Each digit changes what the next begins with. */
function endsChain(number: string): boolean {
  let rest = 10;
  for (const digit of number.slice(0, -1)) rest = (((rest + Number(digit)) % 10 || 10) * 2) % 11;
  return (11 - rest) % 10 === Number(number.at(-1));
}

function isDay(month: number, day: number): boolean {
  // Of a leap year, since the century is not told.
  return month >= 1 && month <= 12 && day >= 1 && day <= new Date(2024, month, 0).getDate();
}

/** A birthday behind the year; sex or century may add to the month. */
function isBorn(number: string, ...added: number[]): boolean {
  return added.some((months) => isDay(part(number, 2, 4) - months, part(number, 4, 6)));
}

function endsBulgarianPerson(number: string): boolean {
  return (weighed(number, [2, 4, 8, 5, 10, 9, 7, 3, 6]) % 11) % 10 === part(number, 9);
}

function endsDutchFirm(number: string): boolean {
  return weighed(number, [9, 8, 7, 6, 5, 4, 3, 2]) % 11 === part(number, 8, 9);
}

function hasCypriotLetter(number: string): boolean {
  const odd = [1, 0, 5, 7, 9, 13, 15, 17, 19, 21];
  const values = Array.from(number.slice(0, 8), (digit, place) =>
    place % 2 === 0 ? (odd[Number(digit)] ?? 0) : Number(digit),
  );
  return values.reduce((total, value) => total + value) % 26 === letterPlace(number, 8);
}

const letterPlace = (number: string, place: number) => number.charCodeAt(place) - 'A'.charCodeAt(0);

/** Persons. A letter before the digits is a digit in disguise. */
function hasSpanishLetter(number: string): boolean {
  const digits = number
    .slice(0, 8)
    .replace(/[KLMX]/, '0')
    .replace('Y', '1')
    .replace('Z', '2');
  return 'TRWAGMYFPDXBNJZSQVHLCKE'[Number(digits) % 23] === number[8];
}

const spanishCheck = (number: string) => lacking(figures(number.slice(1), [2, 1, 2, 1, 2, 1, 2]), 10);

/** Two signs, of which one at least is a letter, stand for a figure that begins the number. */
function hasFrenchKey(number: string): boolean {
  const signs = '0123456789ABCDEFGHJKLMNPQRSTUVWXYZ';
  const [first, second] = [signs.indexOf(number.charAt(0)), signs.indexOf(number.charAt(1))];
  const key = first < 10 ? first * 24 + second - 10 : first * 34 + second - 100;
  return (part(number, 2) + 1 + Math.floor(key / 11)) % 11 === key % 11;
}

/** A letter behind the check letter counts up to I. */
function hasIrishLetter(number: string): boolean {
  const second = /^[A-I]$/.test(number.charAt(8)) ? letterPlace(number, 8) + 1 : 0;
  const total = weighed(number, [8, 7, 6, 5, 4, 3, 2]) + 9 * second;
  return 'WABCDEFGHIJKLMNOPQRSTUV'[total % 23] === number[7];
}

const britishSum = (number: string) => weighed(number, [8, 7, 6, 5, 4, 3, 2]) + part(number, 7, 9);
