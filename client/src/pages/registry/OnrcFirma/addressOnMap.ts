/*
 * Turns the address of a firm into search texts, asks a geocoding service for a position, and
 * groups the firms of a street by house number. To place a seat, geocodeCompanyAddress takes the
 * variants from the most exact to the vaguest and stops at the first that geocode can place. The
 * neighbours' groups carry a search text but no position. No state is kept between calls, so a
 * repeated search asks the service again.
 */
import type { MapServices } from '../../../../../contract/publicRegistries.ts';
import type { OnrcAdresaRow, OnrcFirmaRecord } from '../../../../../contract/tradeRegister.ts';

/* Where a firm's seat is, from an address as the trade register writes it. */

export interface Position {
  lat: number;
  lon: number;
}

type Seat = Pick<OnrcFirmaRecord, 'adr_den_strada' | 'adr_nr_strada' | 'adr_localitate' | 'adr_judet'>;

/**
 * Null and blank both become an empty string, so the code below can test a part by its truth
 * alone.
 */
const text = (value: string | null) => (value ?? '').trim();

/** "Municipiul Cluj-Napoca" is Cluj-Napoca. */
const townOf = (locality: string) =>
  locality.replace(/^(comuna|com\.|ora[sșş]ul|ora[sșş]\.?|municipiul|mun\.)\s+/i, '');

/** "Bucureşti Sectorul 3" is found as București. */
const withoutSector = (locality: string) => locality.replace(/\s*sector(ul)?\s*\d+/i, '').trim();

const countyOf = (county: string) => county.replace(/^(jude[tțţ]ul|jude[tțţ]|jud\.|jud)\s+/i, '');

/**
 * Unlike the other variants, this one keeps the sector and the county's title. The county is left
 * out only when it is written exactly like the locality, before the locality is shortened.
 */
export function mapAddress(firm: Seat): string {
  const [street, number] = [text(firm.adr_den_strada), text(firm.adr_nr_strada)];
  const [locality, county] = [text(firm.adr_localitate), text(firm.adr_judet)];
  return joined(
    street && `Str. ${street}`,
    number && `nr. ${number}`,
    townOf(locality),
    county !== locality && county,
    'Romania',
  );
}

/** The most exact first; the last are only the town. */
export function addressVariants(firm: Seat): string[] {
  const [street, number] = [text(firm.adr_den_strada), text(firm.adr_nr_strada)];
  // Only digits at the start count: "12A" gives "12", while "A12" gives an empty string and so no
  // variant.
  const digits = /^\d+/.exec(number)?.[0] ?? '';
  const locality = townOf(withoutSector(text(firm.adr_localitate)));
  const county = countyOf(text(firm.adr_judet));
  const hasCounty = Boolean(county) && county !== locality;
  const town = `${locality}, Romania`;
  const townInCounty = `${locality}, ${county}, Romania`;
  // A missing part makes its entry false or empty rather than a text with a gap; such entries are
  // filtered out below.
  const variants = [
    street && number && locality && `${street} ${number}, ${town}`,
    street && digits && locality && `${street} ${digits}, ${town}`,
    street && number && locality && hasCounty && `${street} ${number}, ${townInCounty}`,
    street && locality && `${street}, ${town}`,
    street && locality && hasCounty && `${street}, ${townInCounty}`,
    mapAddress(firm),
    locality && hasCounty && townInCounty,
    locality && town,
  ];
  // A set keeps the first occurrence and the order of insertion, so removing repeats does not
  // disturb the order from exact to vague.
  return [...new Set(variants.filter((one) => typeof one === 'string' && one !== ''))] as string[];
}

/** Null for a text that the service places nowhere, and while it does not answer. */
export async function geocode({ geocoding }: MapServices, q: string): Promise<Position | null> {
  const query = new URLSearchParams({ format: 'json', limit: '1', countrycodes: 'ro', q });
  try {
    const reply = await fetch(`${geocoding}?${query}`, {
      headers: { Accept: 'application/json' },
      // Public services refuse pages that don't say who they are.
      referrerPolicy: 'strict-origin-when-cross-origin',
      signal: AbortSignal.timeout(15_000),
    });
    // The body is read only when the reply is a success. An empty list leaves found undefined,
    // which ends as null.
    const [found] = reply.ok ? ((await reply.json()) as { lat: string; lon: string }[]) : [];
    const place = found && { lat: Number(found.lat), lon: Number(found.lon) };
    // The coordinates arrive as strings, and one that is no number becomes NaN, which is refused
    // here.
    return place && Number.isFinite(place.lat) && Number.isFinite(place.lon) ? place : null;
  } catch {
    // A broken connection, the timeout and a body that is not JSON all end here, so callers need
    // no catch of their own.
    return null;
  }
}

export async function geocodeCompanyAddress(services: MapServices, firm: Seat): Promise<Position | null> {
  // One request at a time, since a later variant matters only when the earlier ones found nothing.
  // A failed request counts as not found, so with eight variants and a silent service this can
  // take up to 8 × 15 seconds.
  for (const variant of addressVariants(firm)) {
    const place = await geocode(services, variant);
    if (place) return place;
  }
  return null;
}

export interface NearbyGroup {
  /**
   * As the first row of the group spells it: "12a" followed by "12A" stays "12a".
   */
  number: string;
  firms: OnrcAdresaRow[];
  /** What is searched on the map. */
  address: string;
}

/** The other house numbers of the firm's street, the lowest 25. */
export function nearbyGroups(
  firm: Seat & Pick<OnrcFirmaRecord, 'cod_inmatriculare'>,
  rows: OnrcAdresaRow[],
): NearbyGroup[] {
  const own = text(firm.adr_nr_strada).toLowerCase();
  const place = `${withoutSector(text(firm.adr_localitate))}, Romania`;
  const groups = new Map<string, NearbyGroup>();
  for (const row of rows) {
    const number = text(row.adr_nr_strada);
    const key = number.toLowerCase();
    // Skips rows without a number, those at the firm's own number and the firm itself, which may
    // also be listed at another number.
    if (!key || key === own || row.cod_inmatriculare === firm.cod_inmatriculare) continue;
    const address = `${text(firm.adr_den_strada)} ${number}, ${place}`;
    const group = groups.get(key) ?? { number, firms: [], address };
    groups.set(key, group);
    group.firms.push(row);
  }
  // Sorting has to come before the cut, or the 25 kept would be the first met rather than the
  // lowest.
  return [...groups.values()].sort((a, b) => byNumber.compare(a.number, b.number)).slice(0, 25);
}

/**
 * Compares runs of digits as numbers, so "9" comes before "10".
 */
const byNumber = new Intl.Collator('ro', { numeric: true });

/** In kilometres; exact enough within a town. */
export function distance(from: Position, to: Position): number {
  const north = (to.lat - from.lat) * 111;
  // A degree of longitude shrinks with the cosine of the latitude: at 46.77° it is about 76 km
  // instead of 111.
  const east = (to.lon - from.lon) * 111 * Math.cos((from.lat * Math.PI) / 180);
  return Math.hypot(north, east);
}

function joined(...parts: (string | false)[]): string {
  return parts.filter(Boolean).join(', ');
}
