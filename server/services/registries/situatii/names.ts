import { getDatabase } from '../../../config/database.ts';
import { asLongRun, outsidePause } from '../../../base/outside/outsideService.ts';
import { romanianDate } from '../../../utils/clock.ts';
import { messageOf } from '../../../utils/errors.ts';
import { slicesOf } from '../../../utils/lists.ts';
import { slicesInTurns } from '../../../utils/longLists.ts';
import { queryAnaf } from '../anafApi.ts';
import { currentRegistrations } from '../onrc/current.ts';

export interface FirmName {
  denumire: string | null;
  judet: string | null;
}

let isAwayTold = false;

/** Names and counties as the trade register has them; none when it cannot be read. */
export async function namesOfFirms(codes: number[]): Promise<Map<number, FirmName>> {
  const names = new Map<number, FirmName>();
  try {
    for await (const slice of slicesInTurns(codes.map(String))) {
      for (const [cui, { denumire, adr_judet }] of await currentRegistrations(slice)) {
        names.set(Number(cui), { denumire: denumire.slice(0, 255) || null, judet: modernLetters(adr_judet) });
      }
    }
  } catch (error) {
    if (!isAwayTold) console.log('  registrul comerțului indisponibil:', messageOf(error));
    isAwayTold = true;
  }
  return names;
}

/** The register writes ş and ţ; people choose a county by its name with ș and ț. */
function modernLetters(county: string | null): string | null {
  return county?.replace(/ş/g, 'ș').replace(/ţ/g, 'ț').replace(/Ş/g, 'Ș').replace(/Ţ/g, 'Ț') || null;
}

/**
 * Asks the tax authority for the names that the trade register lacks: those of associations, banks, insurers
 * and the like, or of `everybody`.
 */
export async function completeNames(everybody: boolean): Promise<void> {
  const started = performance.now();
  const kinds = everybody ? '' : "AND tip <> 'comercial'";
  const rows = await getDatabase().all<{ cui: number }>(
    `SELECT DISTINCT cui FROM sf_situatii WHERE denumire IS NULL ${kinds} ORDER BY cui`,
  );
  const codes = rows.map(({ cui }) => cui).filter((cui) => /^\d{2,10}$/.test(String(cui)));
  console.log(`De completat: ${codes.length}`);
  if (codes.length === 0) return;

  let done = 0;
  let filled = 0;
  const seconds = () => Math.max(1, Math.round((performance.now() - started) / 1000));
  for (const batch of slicesOf(codes, 100)) {
    try {
      // A long run of its own for each: after an outage the next one asks again.
      filled += await asLongRun(() => completeBatch(batch));
    } catch (error) {
      console.log(`  lot ${done}: ${messageOf(error)}`);
      await outsidePause(5000);
    }
    // Leaves the service to those who wait for an answer.
    await outsidePause(1200);
    done += batch.length;
    if (done % 2000 === 0 || done === codes.length) {
      console.log(`  ${done}/${codes.length}, ${filled} denumiri, ${Math.round(done / seconds())}/s`);
    }
  }
  console.log(`Gata: ${filled} denumiri din ${codes.length} coduri în ${seconds()} s`);
}

async function completeBatch(codes: number[]): Promise<number> {
  const { found } = await queryAnaf(codes, romanianDate());
  let filled = 0;
  for (const { date_generale: general } of found) {
    const name = general?.denumire?.trim().slice(0, 255) || null;
    const county = countyOf(general?.adresa);
    if (!general || (!name && !county)) continue;
    await getDatabase().run(
      'UPDATE sf_situatii SET denumire = COALESCE(?, denumire), judet = COALESCE(?, judet) WHERE cui = ?',
      [name, county, general.cui],
    );
    if (name) filled += 1;
  }
  return filled;
}

// prettier-ignore
const counties = [
  'Alba', 'Arad', 'Argeș', 'Bacău', 'Bihor', 'Bistrița-Năsăud', 'Botoșani', 'Brăila', 'Brașov', 'Buzău',
  'Călărași', 'Caraș-Severin', 'Cluj', 'Constanța', 'Covasna', 'Dâmbovița', 'Dolj', 'Galați', 'Giurgiu', 'Gorj',
  'Harghita', 'Hunedoara', 'Ialomița', 'Iași', 'Ilfov', 'Maramureș', 'Mehedinți', 'Mureș', 'Neamț', 'Olt',
  'Prahova', 'Sălaj', 'Satu Mare', 'Sibiu', 'Suceava', 'Teleorman', 'Timiș', 'Tulcea', 'Vâlcea', 'Vaslui',
  'Vrancea',
].map((county) => {
  const name = capitals(county).replace(/-/g, '[- ]');
  return {
    county,
    called: new RegExp(`JUD(ET(UL)?|\\.)?\\s*${name}`),
    bare: new RegExp(`(^|,\\s*)${name}(\\s|,|$)`),
  };
});

/** The county that an address of the tax authority names. Streets are called after the capital, too. */
export function countyOf(address: string | null | undefined): string | null {
  const text = capitals(address ?? '');
  const called = counties.find((one) => one.called.test(text));
  if (!called && text.includes('BUCURESTI')) return 'București';
  return (called ?? counties.find((one) => one.bare.test(text)))?.county ?? null;
}

function capitals(text: string): string {
  return text.normalize('NFD').replace(/\p{M}/gu, '').toUpperCase();
}
