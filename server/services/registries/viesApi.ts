import type { VatCheck } from '../../../contract/vies.ts';
import { acceptedJson, OutsideError } from '../../base/outside/httpClient.ts';
import { asLongRun, outsidePause, outsideService } from '../../base/outside/outsideService.ts';
import { settings } from '../../config/settings.ts';
import { isoTime } from '../../utils/clock.ts';
import { turnOfEventLoop } from '../../utils/eventLoop.ts';
import { slicesOf } from '../../utils/lists.ts';
import { asRecord, recordOf, textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';

/** The countries whose numbers the service knows, in Romanian. Greece is EL here; XI is Northern Ireland. */
export const COUNTRY_NAMES: Record<string, string> = {
  AT: 'Austria',
  BE: 'Belgia',
  BG: 'Bulgaria',
  CY: 'Cipru',
  CZ: 'Cehia',
  DE: 'Germania',
  DK: 'Danemarca',
  EE: 'Estonia',
  EL: 'Grecia',
  ES: 'Spania',
  FI: 'Finlanda',
  FR: 'Franța',
  HR: 'Croația',
  HU: 'Ungaria',
  IE: 'Irlanda',
  IT: 'Italia',
  LT: 'Lituania',
  LU: 'Luxemburg',
  LV: 'Letonia',
  MT: 'Malta',
  NL: 'Olanda',
  PL: 'Polonia',
  PT: 'Portugalia',
  RO: 'România',
  SE: 'Suedia',
  SI: 'Slovenia',
  SK: 'Slovacia',
  XI: 'Irlanda de Nord',
};
export const EU_COUNTRIES = Object.keys(COUNTRY_NAMES);

export interface EuVat {
  countryCode: string;
  vatNumber: string;
}

/** The service's answer; name and address are "---" when the member state does not disclose them. */
export interface ViesAnswer {
  valid: boolean;
  name?: string;
  address?: string;
  /** ISO time. */
  requestDate?: string;
}

/** A partner of an import or a declaration, as the caller keeps it. */
export interface ViesPartner {
  registration_number?: string | null;
  supplier_id?: string | null;
  name?: string | null;
}

interface Asked<Partner> extends EuVat {
  /** Everybody who carries the number. */
  suppliers: Partner[];
}

export interface ViesSupplier<Partner> extends Asked<Partner> {
  fullVat: string;
  valid: boolean;
  name: string | null;
  address: string | null;
  requestDate: string | undefined;
}

export interface ViesSupplierCheck<Partner> {
  valid: ViesSupplier<Partner>[];
  invalid: ViesSupplier<Partner>[];
  errors: (Asked<Partner> & { error: string })[];
}

/** How one number of a list fared. */
export interface ViesProgress {
  vat: string;
  name: string;
  status: 'valid' | 'invalid' | 'error';
  error?: string;
}

/** Numbers that a list check asks about together. */
const BATCH_SIZE = 5;
const DELAY_MS = 200;
/** After a failure that may pass; the second retry waits twice as long. */
const MAX_RETRIES = 2;
const RETRY_DELAY_MS = 3000;

const vies = outsideService({
  name: 'VIES',
  address: () => settings.outside.vies,
  timeout: 8000,
  atOnce: BATCH_SIZE,
});

/** The service answered that it has no verdict, as when a member state is away. */
class NoVerdict extends OutsideError {}

/** A manual check of a full code, such as "DE 123.456.789". */
export async function checkVatSingle(input: string): Promise<VatCheck> {
  const vat = parseVatId(input);
  if (!vat) {
    const told = 'Cod TVA invalid. Folosiți prefixul țării UE (ex: DE123456789, RO12345674).';
    throw new Refusal(400, told, { code: 'INVALID_FORMAT' });
  }
  const { countryCode, vatNumber } = vat;
  const answer = await queryViesWithRetry(countryCode, vatNumber);
  return {
    countryCode,
    countryName: COUNTRY_NAMES[countryCode] ?? countryCode,
    vatNumber,
    fullVat: countryCode + vatNumber,
    valid: answer.valid,
    requestDate: answer.requestDate || isoTime(),
    name: disclosed(answer.name),
    address: disclosed(answer.address),
  };
}

/** Asks about a list of partners, each number once. A number that cannot be checked is one of `errors`. */
export async function checkEuSuppliers<Partner extends ViesPartner>(
  suppliers: readonly Partner[],
  onProgress?: (done: number, total: number, detail: ViesProgress) => void,
): Promise<ViesSupplierCheck<Partner>> {
  const byNumber = new Map<string, Asked<Partner>>();
  for (const supplier of suppliers) {
    const vat = extractEuVat(supplier.registration_number) ?? extractEuVat(supplier.supplier_id);
    if (!vat) continue;
    const fullVat = vat.countryCode + vat.vatNumber;
    const known = byNumber.get(fullVat);
    if (known) known.suppliers.push(supplier);
    else byNumber.set(fullVat, { ...vat, suppliers: [supplier] });
  }

  const check: ViesSupplierCheck<Partner> = { valid: [], invalid: [], errors: [] };
  let done = 0;
  /** Nobody is asked any more: a pause after each refusal would take hours of a long list. */
  let isGivenUp = false;
  await asLongRun(async () => {
    for (const batch of slicesOf([...byNumber.values()], BATCH_SIZE)) {
      if (isGivenUp) await turnOfEventLoop();
      else if (done > 0) await outsidePause(DELAY_MS);
      await Promise.all(batch.map(checkOne));
    }
  });
  return check;

  async function checkOne(asked: Asked<Partner>): Promise<void> {
    const { countryCode, vatNumber } = asked;
    const vat = countryCode + vatNumber;
    const name = asked.suppliers[0]?.name || vat;
    const tell = (outcome: Pick<ViesProgress, 'status' | 'error'>) => {
      done += 1;
      onProgress?.(done, byNumber.size, { vat, name, ...outcome });
    };
    try {
      const answer = await queryViesWithRetry(countryCode, vatNumber);
      const status = answer.valid ? 'valid' : 'invalid';
      check[status].push({
        ...asked,
        fullVat: vat,
        valid: answer.valid,
        name: disclosed(answer.name),
        address: disclosed(answer.address),
        requestDate: answer.requestDate,
      });
      tell({ status });
    } catch (failure) {
      if (!(failure instanceof OutsideError)) throw failure;
      isGivenUp = failure.failure === 'given up';
      const error = failure.message;
      check.errors.push({ ...asked, error });
      tell({ status: 'error', error });
    }
  }
}

/** One check as the service answers it. */
export async function queryVies(countryCode: string, vatNumber: string): Promise<ViesAnswer> {
  const reply = await vies.call('/taxation_customs/vies/rest-api/check-vat-number', {
    method: 'POST',
    body: { countryCode, vatNumber },
  });
  const answer = recordOf(acceptedJson(reply, vies.name));
  if (answer.actionSucceed === false) {
    const wrappers = Array.isArray(answer.errorWrappers) ? answer.errorWrappers : [];
    const codes = wrappers.map((wrapper) => textOf(asRecord(wrapper)?.error)).filter(Boolean);
    throw new NoVerdict(codes.join(', ') || 'VIES_UNKNOWN', { failure: 'unusable' });
  }
  if (typeof answer.valid !== 'boolean') {
    // Anything else must not read as "this number is invalid".
    throw new OutsideError('VIES a trimis altceva decât datele cerute.', { failure: 'unusable' });
  }
  return answer as unknown as ViesAnswer;
}

async function queryViesWithRetry(countryCode: string, vatNumber: string): Promise<ViesAnswer> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await queryVies(countryCode, vatNumber);
    } catch (error) {
      if (attempt > MAX_RETRIES || !mayPass(error)) throw error;
      await outsidePause(RETRY_DELAY_MS * attempt);
    }
  }
}

function mayPass(error: unknown): boolean {
  if (error instanceof NoVerdict) return true;
  if (!(error instanceof OutsideError)) return false;
  // 408 and 504 are time-outs that a gateway tells of.
  if (error.status === 408 || error.status === 504) return true;
  const wasCut = error.failure === 'unreachable' && error.socketCode !== 'ECONNREFUSED';
  return error.failure === 'late' || error.failure === 'cut' || wasCut;
}

/**
 * The number in a partner's identifier of an audit file, which may begin with two digits of the kind of
 * partner. Romanian codes give none: those are the tax authority's.
 */
export function extractEuVat(raw: string | null | undefined): EuVat | null {
  const [, country = '', rest = ''] = /^(?:\d\d)?([A-Z]{2})(.+)$/is.exec((raw ?? '').trim()) ?? [];
  const countryCode = country.toUpperCase();
  const vatNumber = rest.replace(/\s/g, '');
  if (countryCode === 'RO' || !EU_COUNTRIES.includes(countryCode) || vatNumber.length < 2) return null;
  return { countryCode, vatNumber };
}

/** A full code as people write it. */
export function parseVatId(input: string | null | undefined): EuVat | null {
  const code = (input ?? '').toUpperCase().replace(/[\s.\-_/]/g, '');
  const [, country = '', vatNumber = ''] = /^([A-Z]{2})([A-Z\d]+)$/.exec(code) ?? [];
  const countryCode = country === 'GR' ? 'EL' : country;
  return EU_COUNTRIES.includes(countryCode) ? { countryCode, vatNumber } : null;
}

function disclosed(text: string | null | undefined): string | null {
  const given = (text ?? '').trim();
  return given === '' || given === '---' ? null : given;
}
