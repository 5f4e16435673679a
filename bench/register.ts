/*
 * Times typical searches in a register of 300,000 firms, each against a limit of its own.
 * Everything runs as soon as the module is loaded: `registrations` yields the firms one by one to
 * the loader, the searches call the register's functions directly without HTTP, and `measure`
 * notes in `missed` whether one was too slow, which decides the exit code. The firms follow from
 * their number and not from chance, so the searches can ask for ones that exist.
 */
import { companyCode } from '../test/fixtures/auditFile.ts';
import type { Registration } from '../test/fixtures/registerFiles.ts';
import { startTradeRegister } from '../test/setup/tradeRegister.ts';
import {
  getFirmaByCui,
  searchFirme,
  searchFirmeByAdresa,
  verifyCuiBatch,
} from '../server/services/registries/onrcDb.ts';

/**
 * Loads a generated trade register as an operator does and measures what its users wait for. Ends with an error
 * when a figure misses its limit. `npx tsx bench/register.ts` runs it alone.
 */
const count = 300_000;

const trades =
  `CONSTRUCT TRANS COM IMPEX SERVICE PROD CONSULTING MEDIA AUTO AGRO INSTAL PROIECT DESIGN LOGISTIC
  TURISM FARM DENTAL SOFT MOBILA TEXTIL`.split(/\s+/);
const capital = 'Bucureşti';
/**
 * The capital takes three of nine places, so a third of the firms are there.
 */
const places = ['Cluj', 'Timiş', capital, 'Iaşi', 'Dolj', capital, 'Bihor', 'Constanţa', capital];
const syllables = 'BA DO RI LU ME NA TO VI SE CA PO GRA FLO STE MIR DAN'.split(' ');

console.log(`Încarc un registru de ${count} de firme…`);
const started = performance.now();
const register = await startTradeRegister(registrations());
console.log(`Încărcat în ${Math.round((performance.now() - started) / 1000)} s.`);
let missed = false;
try {
  // The last number is 499 × 571 = 284,929, still below `count`, so each code belongs to a
  // generated firm.
  const codes = Array.from({ length: 500 }, (_, i) => companyCode(1_000_000 + i * 571));
  await measure('Căutare după un nume', 100, (i) => searchFirme({ q: nameOf(i * 7919) }));
  await measure('Căutare după un cuvânt obișnuit', 100, (i) => searchFirme({ q: trades[i % trades.length] }));
  await measure('Căutare după cuvântul cel mai des', 400, () => searchFirme({ q: 'com' }));
  await measure('Căutare după un prenume obișnuit', 600, () =>
    searchFirme({ q: 'ion', type: 'reprezentant' }),
  );
  await measure('Căutare după o adresă din capitală', 100, (i) =>
    searchFirmeByAdresa({
      judet: 'bucuresti',
      localitate: 'bucuresti',
      strada: `strada ${i}`,
      nr_strada: '9',
    }),
  );
  await measure('Fișa unei firme', 100, (i) => getFirmaByCui(companyCode(1_000_000 + i * 7919)));
  await measure('Listă de 500 de coduri', 300, () => verifyCuiBatch(codes));
} finally {
  // Also reached when a search throws; the error then goes on, and the exit code below isn't set
  // from `missed`.
  await register.close();
}
process.exit(missed ? 1 : 0);

/** The middle one of twenty answers, after one that opens the connection. */
async function measure(what: string, limit: number, ask: (i: number) => Promise<unknown>): Promise<void> {
  await ask(21);
  const times: number[] = [];
  for (let i = 0; i < 20; i += 1) {
    const start = performance.now();
    await ask(i);
    times.push(performance.now() - start);
  }
  // Without the comparison `sort` would order the times as text, with 100 before 20.
  const time = times.sort((a, b) => a - b)[10] ?? Infinity;
  const mark = time > limit ? ' !' : '';
  // Keeps an earlier miss, which a later search within its limit can't clear.
  missed ||= time > limit;
  console.log(`${what.padEnd(36)}${time.toFixed(0).padStart(6)} ms (≤ ${limit})${mark}`);
}

/** Each trade stands in 15,000 names, and half of all end with one word. */
function nameOf(i: number): string {
  // The three lowest hexadecimal digits of the number pick a syllable each: 7919 is 1EEF, so F, E
  // and E give 'DANMIRMIR', and 7919 % 20 = 19 adds 'TEXTIL'.
  const own = [i, i >> 4, i >> 8].map((part) => syllables[part % syllables.length]).join('');
  return `${own} ${trades[i % trades.length]}`;
}

function* registrations(): Generator<Registration> {
  for (let i = 0; i < count; i += 1) {
    const judet = places[i % places.length];
    const year = 1995 + (i % 30);
    const person = (n: number) => {
      const given = n % 3 === 0 ? 'ION' : `${syllables[n % 11]}${syllables[n % 7]}N`;
      const name = `${syllables[n % 13]}${syllables[n % 16]}ESCU ${given}`;
      // Months stay within 01 to 09 and days within 10 to 19, so the date is valid for any number:
      // 7 gives 1957-08-17.
      const born = `${1950 + (n % 50)}-0${1 + (n % 9)}-1${n % 10}`;
      return { name, born, localitate: judet, judet };
    };
    yield {
      number: `J${1 + (i % places.length)}/${i}/${year}`,
      name: `${nameOf(i)}${i % 2 === 0 ? ' COM' : ''} SRL`,
      code: companyCode(1_000_000 + i),
      since: `${year}-05-14`,
      at: {
        judet,
        localitate: `${judet} ${i % (judet === capital ? 6 : 50)}`,
        strada: `Strada ${i % 700}`,
        nr: String(i % 90),
      },
      states: i % 3 === 0 ? [1048, 1084] : [1048],
      caen: ['4120', '4941', '6201', '4711'].slice(i % 3),
      led: i % 2 === 0 ? [person(i)] : [person(i), person(i * 31)],
    };
  }
}
