import { givingWay, lettingOthersCome } from '../../utils/eventLoop.ts';
import { unlessReplaced } from '../documents/source.ts';
import { placesFor, type Places } from './placesFor.ts';

/*
 * The places that several subjects share. Whoever needs several takes first one of the largest, then one of an analysis,
 * then one of a document.
 */

/** Audit files and declarations are imported and checked in these, whatever road they came by. */
export const importPlaces = inPlacesOf(placesFor(2), givingWay);

/**
 * A page's question for which a whole import is read; what comes of one that has gone meanwhile is refused. Like all below,
 * they are taken where a request is answered, never by what it calls: work that holds a place and waits for a second one
 * could wait for ever.
 */
export const analysisPlaces = inPlacesOf(placesFor(4, { each: 3, waiting: 1000 }), (work) =>
  unlessReplaced(() => lettingOthersCome(work)),
);
/** The same for what may take minutes, such as the journal as a workbook: who looks at an analysis doesn't wait for it. */
export const longAnalysisPlaces = placesFor(6, { each: 3, waiting: 500 });

/** A PDF, a workbook or a file is being made and written: `base/documents/wholeFile` takes one for each. */
export const documentPlaces = {
  /** Two more than can read an import at a time: documents without one find a place. */
  ofAccounts: placesFor(8, { waiting: 500 }),
  ofStrangers: placesFor(4, { waiting: 100 }),
};

/**
 * What takes much more than others of its kind takes one of these before any other place, and keeps it whatever it waits
 * for, but for `askingAhead`.
 */
export const placesOfLarge = {
  /** Documents with a line for each of many thousand rows: `routes/frame/longDocuments` knows them. */
  exports: placesFor(4, { each: 2, waiting: 500 }),
  /** Reports, papers and forms of large declarations. */
  declarations: placesFor(1, { waiting: 100 }),
  /** What the tax authority is asked of their partners: for many thousand it takes minutes, but a fraction of the memory. */
  questions: placesFor(3, { waiting: 100 }),
  /** Very large declarations beside an import: nobody's partners are asked for, so none waits long. */
  comparisons: placesFor(1, { waiting: 100 }),
};

const inOrder = [analysisPlaces, longAnalysisPlaces, documentPlaces.ofAccounts, documentPlaces.ofStrangers];

/** For an analysis or a document that waits for a service outside: others have its places meanwhile. */
export function awayFromPlaces<T>(wait: () => Promise<T>): Promise<T> {
  return inOrder.reduce<() => Promise<T>>((inner, places) => () => places.away(inner), wait)();
}

/**
 * For a large declaration of which nothing is in memory yet but whom it asks for: the next one is made meanwhile. It
 * takes its places again in their order, the largest first.
 */
export function askingAhead<T>(ask: () => Promise<T>, gone?: AbortSignal): Promise<T> {
  const { declarations, questions } = placesOfLarge;
  return awayFromPlaces(() => declarations.away(() => questions.use(ask, { gone })));
}

/** What several wait for, each in a place of his own, must never wait until one of these is free. */
export function asSharedWork<T>(work: () => Promise<T>): Promise<T> {
  return inOrder.reduce<() => Promise<T>>((inner, places) => () => places.beside(inner), work)();
}

function inPlacesOf(places: Places, way: <T>(work: () => Promise<T>) => Promise<T>): typeof places {
  return { ...places, use: (work, ...rest) => places.use(() => way(work), ...rest) };
}
