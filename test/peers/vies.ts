import { startPeer, type Answer, type Asked } from './peer.ts';

/** A firm with a VAT number of another member state; one that does not disclose its names says "---". */
export interface ViesFirm {
  vat: string;
  name?: string;
  address?: string;
}

/** The Commission's check of VAT numbers. */
export async function startVies(firms: ViesFirm[], port?: number) {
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
