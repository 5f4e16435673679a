import { startPeer, type Answer, type Asked } from './peer.ts';

/** A firm with a VAT number of another member state; one that does not disclose its names says "---". */
export interface ViesFirm {
  vat: string;
  name?: string;
  address?: string;
}

/** The partners abroad of the sound books and of `samples/`. */
export const viesFirms: ViesFirm[] = [
  { vat: 'DE347182058' },
  { vat: 'ATU78304611', name: 'Feinkost Lindner GmbH', address: 'Donaulände 14, 4020 Linz' },
  { vat: 'ATU77192547', name: 'Baustudio Linz GmbH', address: 'Hafenstraße 9, 4020 Linz' },
  { vat: 'ATU63482154', name: 'Hotel Sonnblick GmbH', address: 'Bergstraße 3, 8020 Graz' },
  { vat: 'IE3884610QH', name: 'CLOUDPORT IRELAND LIMITED', address: '8 CANAL QUAY, DUBLIN 2' },
];

/** The Commission's check of VAT numbers. */
export async function startVies(firms = viesFirms, port?: number) {
  const peer = await startPeer({ 'POST /taxation_customs/vies/rest-api/check-vat-number': check }, port);
  const vies = Object.assign(peer, {
    firms,
    /** Member states that are away: their numbers get this code in place of a verdict. */
    away: {} as Record<string, string>,
  });
  return vies;

  function check({ json: { countryCode, vatNumber } }: Asked): Answer {
    const code = vies.away[String(countryCode)];
    if (code) return { json: { actionSucceed: false, errorWrappers: [{ error: code }] } };
    const firm = vies.firms.find(({ vat }) => vat === `${String(countryCode)}${String(vatNumber)}`);
    return {
      json: {
        countryCode,
        vatNumber,
        requestDate: new Date().toISOString(),
        valid: !!firm,
        name: firm?.name ?? '---',
        address: firm?.address ?? '---',
      },
    };
  }
}
