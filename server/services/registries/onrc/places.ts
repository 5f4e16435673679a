import { callerGone } from '../../../base/outside/outsideService.ts';
import { placesFor } from '../../../base/work/placesFor.ts';
import { asksForCode, type OnrcSearch, searchFirme } from './search.ts';

const places = placesFor(4, { each: 2 });

/**
 * Searches by words, person or address and lists of firms can take seconds: while a few run, the others leave the
 * register's connections to look-ups of single firms. Whoever answers a request takes a place, never what he calls.
 */
export function inSearchPlace<T>(search: () => Promise<T>): Promise<T> {
  return places.use(search, { gone: callerGone() });
}

/** What somebody has typed: codes and registration numbers wait for no place. */
export function searchAsTyped(search: OnrcSearch): ReturnType<typeof searchFirme> {
  const isNumber = asksForCode(search) || /^[JFC][\d\s/]+$/i.test(search.q?.trim() ?? '');
  const find = () => searchFirme(search);
  return isNumber ? find() : inSearchPlace(find);
}
