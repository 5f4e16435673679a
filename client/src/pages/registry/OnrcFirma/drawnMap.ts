/*
 * Draws a Leaflet map with a pin on the firm's seat and builds the content of its pop-ups. drawMap
 * returns a small handle through which later results reach the map: tellSeat fills the pin's
 * pop-up, addDot adds a neighbouring address. The handle's methods and the delayed resize share
 * one isOpen flag, which close() clears for good. The pop-up builders touch no map; they return
 * detached elements for the handle to take.
 */
import { divIcon, map as createMap, marker, tileLayer, type Map as DrawnMap } from 'leaflet';
import 'leaflet/dist/leaflet.css';
import type { MapServices } from '../../../../../contract/publicRegistries.ts';
import type { OnrcAdresaRow, OnrcFirmaRecord } from '../../../../../contract/tradeRegister.ts';
import { countRo } from '../../../ui/index.ts';
import type { NearbyGroup, Position } from './addressOnMap.ts';

/** The map around a firm's seat. What pop-ups say is always set as text. */
export function drawMap(element: HTMLElement, { tiles, attribution }: MapServices, { lat, lon }: Position) {
  const drawn: DrawnMap = createMap(element).setView([lat, lon], 17);
  drawn.attributionControl.setPrefix(false);
  // The notes open upwards.
  drawn.zoomControl.setPosition('bottomleft');
  tileLayer(tiles, {
    maxZoom: 19,
    attribution,
    // Public services refuse pages that don't say who they are.
    referrerPolicy: 'strict-origin-when-cross-origin',
  }).addTo(drawn);
  // The anchor sits near the bottom middle of the 32 px icon, so the pin's foot marks the spot.
  // The pop-up's offset counts from that anchor, 26 px up.
  const seat = marker([lat, lon], {
    icon: divIcon({
      className: 'map-seat',
      html: '📍',
      iconSize: [32, 32],
      iconAnchor: [16, 30],
      popupAnchor: [0, -26],
    }),
    title: 'Sediul firmei',
  }).addTo(drawn);
  // The dialog may still be finding its size.
  setTimeout(() => isOpen && drawn.invalidateSize(), 200);
  // The timer above may name this variable because its callback runs only after drawMap has
  // returned. The flag keeps it from resizing a map that was removed within those 200 ms.
  let isOpen = true;
  /** With its margins, a note fits on a phone's map. */
  const widthOf = (most: number) => Math.min(most, element.clientWidth - 56);

  return {
    isOpen: () => isOpen,
    /** Again when the list of neighbours has arrived. */
    tellSeat(content: HTMLElement) {
      // A second call only swaps the content, so a pop-up that the user has closed stays closed.
      if (seat.getPopup()) seat.setPopupContent(content);
      else seat.bindPopup(content, { maxWidth: widthOf(360), maxHeight: 320 }).openPopup();
    },
    addDot(place: Position, content: HTMLElement) {
      const icon = divIcon({ className: 'map-dot', iconSize: [14, 14], iconAnchor: [7, 7] });
      marker([place.lat, place.lon], { icon, title: 'Firme din apropiere' })
        .addTo(drawn)
        .bindPopup(content, { maxWidth: widthOf(320), maxHeight: 280 });
    },
    close() {
      isOpen = false;
      drawn.remove();
    },
  };
}

/**
 * The firm itself is left out by its registration code. The heading counts all the others though
 * at most 50 are listed: with 53, it says 53 and the last line tells of 3 more.
 */
export function sameAddressPopup(firm: OnrcFirmaRecord, neighbours: OnrcAdresaRow[]): HTMLElement {
  const others = neighbours.filter((one) => one.cod_inmatriculare !== firm.cod_inmatriculare);
  return element(
    'div',
    element('strong', `★ ${firm.denumire}`),
    ...(firm.cui ? [element('div', `CUI ${firm.cui}`)] : []),
    ...(others.length > 0
      ? [element('p', `${othersText(others.length)} la aceeași adresă:`), ...firmList(others, 50)]
      : [element('p', 'Nu sunt alte firme înregistrate la această adresă.')]),
  );
}

export function nearbyPopup(street: string, { number, firms }: NearbyGroup): HTMLElement {
  const title = element('strong', `${street} nr. ${number} — ${countRo(firms.length, 'firmă', 'firme')}`);
  return element('div', title, ...firmList(firms, 30));
}

const othersText = (count: number) =>
  count === 1 ? 'Și altă firmă' : `Și alte ${countRo(count, 'firmă', 'firme')}`;

function firmList(firms: OnrcAdresaRow[], most: number): HTMLElement[] {
  const list = element('ul', ...firms.slice(0, most).map((firm) => element('li', ...linkTo(firm))));
  return firms.length > most
    ? [list, element('p', `… și încă ${countRo(firms.length - most, 'firmă', 'firme')}`)]
    : [list];
}

function linkTo({ cui, cod_inmatriculare, denumire }: OnrcAdresaRow): (HTMLElement | string)[] {
  const link = element('a', denumire);
  // Encoded because a slash in a registration code would otherwise split the path.
  const place = cui ? `cui/${encodeURIComponent(cui)}` : `inm/${encodeURIComponent(cod_inmatriculare)}`;
  Object.assign(link, { href: `/app/onrc/firma/${place}`, target: '_blank', rel: 'noopener' });
  return cui ? [link, ` (CUI ${cui})`] : [link];
}

/**
 * Strings given to append become text nodes, so markup in a firm's name shows as plain characters.
 * Inside drawMap the parameter of the same name hides this helper.
 */
function element(name: string, ...content: (HTMLElement | string)[]): HTMLElement {
  const made = document.createElement(name);
  made.append(...content);
  return made;
}
