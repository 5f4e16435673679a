import { startPeer, type Answer, type Asked } from './peer.ts';

/** Everything that maps ask for, at one address: the place of an address, tiles of one colour, a map site. */
export async function startMaps(port?: number) {
  return startPeer({ 'GET /': answer }, port);
}

function answer({ query }: Asked): Answer {
  const q = query.get('q');
  if (q === null) return { headers: { ...fromAnywhere, 'Content-Type': 'image/svg+xml' }, text: tile };
  return query.has('format') ? { headers: fromAnywhere, json: placesOf(q) } : { text: 'O hartă' };
}

const streets: Record<string, [lat: number, lon: number]> = {
  'Bulevardul Unirii': [44.4268, 26.1097],
  Făgetului: [46.7346, 23.5754],
  Horea: [46.7776, 23.5876],
};

/** Houses of the streets above, ten metres apart; nothing else is found. */
function placesOf(q: string) {
  const place = Object.entries(streets).find(([street]) => q.startsWith(street))?.[1];
  const number = Number(/^\D*(\d+)/.exec(q)?.[1] ?? 0);
  return place ? [{ lat: String(place[0]), lon: String(place[1] + number * 0.00013), display_name: q }] : [];
}

const fromAnywhere = { 'Access-Control-Allow-Origin': '*' };
const tile =
  '<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256"><rect width="255" height="255" fill="#e8e4d8"/></svg>';
