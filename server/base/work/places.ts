import { givingWay, lettingOthersCome } from '../../utils/eventLoop.ts';
import { placesFor, type Places } from './placesFor.ts';

/** The places in which audit files are imported and checked, whatever road they came by. */
export const importPlaces = inPlacesOf(placesFor(2), givingWay);

/**
 * Whoever reads a whole import takes one of these, and a document then one of its own. Both are taken where a request is
 * answered, never by what it calls: work that holds a place and waits for a second one could wait for ever.
 */
export const analysisPlaces = inPlacesOf(placesFor(4, { each: 3, waiting: 1000 }), lettingOthersCome);
/** For what may take minutes, such as a journal as a workbook: who looks at an analysis doesn't wait for these. */
export const longAnalysisPlaces = placesFor(6, { each: 3, waiting: 500 });
export const documentPlaces = {
  // One at least is left for those that read no import.
  ofAccounts: placesFor(8, { waiting: 500 }),
  ofStrangers: placesFor(4, { waiting: 100 }),
};

/**
 * For what takes much more than others of its kind: one of these is taken before any other place, and kept whatever the
 * work waits for.
 */
export const placesOfLarge = {
  exports: placesFor(4, { each: 2, waiting: 500 }),
  declarations: placesFor(1, { waiting: 100 }),
};

const inOrder = [analysisPlaces, longAnalysisPlaces, documentPlaces.ofAccounts, documentPlaces.ofStrangers];

/** For an analysis or a document that waits for a service outside: others have its places meanwhile. */
export function awayFromPlaces<T>(wait: () => Promise<T>): Promise<T> {
  return inOrder.reduce<() => Promise<T>>((inner, places) => () => places.away(inner), wait)();
}

/** What several wait for, each in a place of his own, must never wait until one of these is free. */
export function asSharedWork<T>(work: () => Promise<T>): Promise<T> {
  return inOrder.reduce<() => Promise<T>>((inner, places) => () => places.beside(inner), work)();
}

function inPlacesOf(places: Places, way: <T>(work: () => T) => T): typeof places {
  return { ...places, use: (work, ...rest) => places.use(() => way(work), ...rest) };
}
