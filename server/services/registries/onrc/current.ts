import type { OnrcFirmaRow, OnrcState, OnrcStates } from '../../../../contract/tradeRegister.ts';
import { placeholders } from '../../../utils/lists.ts';
import { cuiDigits } from './folding.ts';
import { grouped, read } from './reading.ts';
import { attachPrimaryStates, compareFirmaRecency, distinctStates, statesOf } from './states.ts';

type Registration = Omit<
  OnrcFirmaRow,
  'euid' | 'forma_juridica' | 'adr_tara' | 'adr_completare' | 'web' | 'tara_firma_mama'
>;

/** The registrations under which firms go on, by company code: one that moved to another county has left others. */
export async function currentRegistrations(codes: string[]): Promise<Map<string, Registration & OnrcStates>> {
  if (codes.length === 0) return new Map();
  const rows = await read<Registration & { stare: number | null; stare_nume: string | null }>(
    `SELECT f.id, f.cui, f.denumire, f.cod_inmatriculare, f.data_inmatriculare, f.adr_judet, f.adr_localitate,
       f.adr_den_strada, f.adr_nr_strada, f.adr_bloc, f.adr_scara, f.adr_etaj, f.adr_apartament, f.adr_cod_postal,
       f.adr_sector, s.cod AS stare, n.denumire AS stare_nume
     FROM onrc_firme f
     LEFT JOIN onrc_stari_firma s ON s.cod_inmatriculare = f.cod_inmatriculare
     LEFT JOIN onrc_nomenclator_stari n ON n.cod = s.cod
     WHERE f.cui IN (${placeholders(codes)}) ORDER BY s.id`,
    codes,
  );
  const current = new Map<string, Registration & OnrcStates>();
  for (const own of grouped(rows, (row) => row.id).values()) {
    const [{ stare: _code, stare_nume: _name, ...firm }] = own as [(typeof own)[0]];
    const states = own.flatMap((row): OnrcState[] =>
      row.stare === null ? [] : [{ cod: row.stare, denumire: row.stare_nume }],
    );
    const registration = { ...firm, ...statesOf(distinctStates(states)) };
    const cui = cuiDigits(firm.cui);
    const known = current.get(cui);
    if (!known || compareFirmaRecency(registration, known) < 0) current.set(cui, registration);
  }
  return current;
}

type Found = Pick<OnrcFirmaRow, 'cui' | 'cod_inmatriculare'>;

/** Of those found by a firm's people, seat or work, the ones that hold for it today, with its states. */
export async function onlyCurrent<T extends Found>(rows: T[]): Promise<(T & OnrcStates)[]> {
  const current = await currentOf(rows);
  return attachPrimaryStates(
    rows.filter((row) => (current(row) ?? row).cod_inmatriculare === row.cod_inmatriculare),
  );
}

/** Tells of each row the firm's current registration. A firm without a code has but one, and gets no answer. */
export async function currentOf(rows: Found[]) {
  const codes = rows.flatMap(({ cui }) => (cui && cuiDigits(cui) ? [cui] : []));
  const current = await currentRegistrations([...new Set(codes)]);
  return ({ cui }: Found) => current.get(cuiDigits(cui));
}
