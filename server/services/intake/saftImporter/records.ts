import type { Value } from '../../../config/database.ts';
import { notAnAuditFile, type ElementListener } from './elements.ts';

/** One kind of element whose occurrences become rows. */
export interface Mapping {
  element: string;
  /** None: only its lines are stored. */
  table?: string;
  /** The column for the row id of the enclosing element's row. */
  parent?: string;
  /** Columns that repeat those of the enclosing element. */
  inherits?: string[];
  columns: Record<string, Column>;
  /** What is read as well and stored elsewhere: it stands behind the columns of the row. */
  beside?: Record<string, Column>;
  /** Elements inside whose rows go with this one's. */
  lines?: Mapping;
  /** Elements inside that are too many to wait for: each is handed on by itself. */
  entries?: Mapping;
}

/** Says which texts of the element it needs, and what the column stores of them; `unread` hears of what is no value. */
export type Column = (
  slotOf: (path: string) => number,
  unread: (path: string, text: string) => void,
) => (texts: string[]) => Value;

/** The values of `columnsOf`; the import and the parent's row id are filled when the row is written. */
export type Row = Value[];

export function columnsOf({ parent, inherits = [], columns }: Mapping): string[] {
  return ['import_id', ...(parent ? [parent] : []), ...inherits, ...Object.keys(columns)];
}

/** What is stored when the file lacks the element. */
export function absentRow(mapping: Mapping): Row {
  return new OpenRecord(mapping, newPlace(null), null).row();
}

export interface RecordListener {
  enter(section: string): void;
  leave(section: string, empty: boolean): void;
  record(mapping: Mapping, row: Row, lines: Row[]): void;
  /** A text that should be an amount; `place` is the element and the path in it. */
  unreadAmount(place: string, text: string): void;
}

/**
 * Turns the elements of an audit file into rows. Only what a mapping names is looked at. Where a mapping
 * expects one element and there are several, none counts; of the few that may repeat, the first does.
 */
export class RecordReader implements ElementListener {
  /** How many elements with a mapping have been read. */
  records = 0;
  private readonly listener: RecordListener;
  /** The innermost open element that someone waits for. */
  private place = newPlace(null);
  /** How deep inside an element that nobody waits for. */
  private ignored = 0;
  private elements = 0;
  private readonly root = placeAt(this.place, 'AuditFile');

  /** `sections`: where below the root the elements of each mapping stand. */
  constructor(sections: Record<string, Mapping>, listener: RecordListener) {
    this.listener = listener;
    for (const [path, mapping] of Object.entries(sections)) {
      const section = path === '' ? this.root : placeAt(this.root, path, { repeats: true });
      section.section = path || null;
      addRecord(section, mapping, null, (place, text) => listener.unreadAmount(place, text));
    }
  }

  /** Whether the file has an element on the way to a section, or the section's own; it may be empty. */
  hasSeen(path: string): boolean {
    return placeAt(this.root, path).number > 0;
  }

  open(name: string): boolean {
    this.elements += 1;
    const next = this.ignored === 0 ? this.place.children.get(name) : undefined;
    if (!next) {
      if (!this.place.parent) throw new Error(notAnAuditFile);
      this.ignored += 1;
      return false;
    }
    if (next.seenIn === this.place.number && !next.repeats) {
      if (!lists.has(name)) forget(next);
      this.ignored = 1;
      return false;
    }
    next.seenIn = this.place.number;
    next.number = this.elements;
    this.place = next;
    if (next.section !== null) this.listener.enter(next.section);
    next.starts?.begin();
    return next.record !== null;
  }

  close(text: string): void {
    if (this.ignored > 0) {
      this.ignored -= 1;
      return;
    }
    const { place } = this;
    if (place === this.root && place.number === this.elements) throw new Error(notAnAuditFile);
    if (place.record && text !== '') place.record.texts[place.slot] = text;
    if (place.starts) this.finish(place.starts);
    if (place.section !== null) this.listener.leave(place.section, place.number === this.elements);
    this.place = place.parent ?? place;
  }

  private finish(record: OpenRecord): void {
    const { parent, mapping } = record;
    this.records += 1;
    const row = record.row();
    if (parent?.mapping.lines === mapping) {
      parent.lines.push(row);
      return;
    }
    if (parent) record.inherit(row, parent.row());
    for (const line of record.lines) record.lineRecord?.inherit(line, row);
    this.listener.record(mapping, row, record.lines);
  }
}

/** An element that someone waits for. */
interface Place {
  parent: Place | null;
  children: Map<string, Place>;
  /** Every occurrence counts. */
  repeats: boolean;
  section: string | null;
  starts: OpenRecord | null;
  /** Where its text goes. */
  record: OpenRecord | null;
  slot: number;
  /** The running number of its last occurrence, and of the element in which that was. */
  number: number;
  seenIn: number;
}

function newPlace(parent: Place | null): Place {
  const nothing = { section: null, starts: null, record: null, slot: -1 };
  return { parent, children: new Map(), repeats: false, ...nothing, number: 0, seenIn: -1 };
}

function placeAt(from: Place, path: string, { repeats = false } = {}): Place {
  let place = from;
  for (const name of path.split('/')) {
    const next: Place = place.children.get(name) ?? newPlace(place);
    place.children.set(name, next);
    next.repeats ||= repeats;
    place = next;
  }
  return place;
}

/** The texts below an element that turned out to be one of several count as absent. */
function forget(place: Place): void {
  if (place.record) place.record.texts[place.slot] = '';
  for (const child of place.children.values()) forget(child);
}

const lists = new Set(['Address', 'TaxRegistration', 'TaxInformation']);

function addRecord(
  section: Place,
  mapping: Mapping,
  parent: OpenRecord | null,
  unread: RecordListener['unreadAmount'],
): OpenRecord {
  const place = placeAt(section, mapping.element, { repeats: true });
  const record = new OpenRecord(mapping, place, parent, unread);
  place.starts = record;
  if (mapping.lines) record.lineRecord = addRecord(place, mapping.lines, record, unread);
  if (mapping.entries) addRecord(place, mapping.entries, record, unread);
  return record;
}

/** The one record of its kind that is being read; used again for the next. */
class OpenRecord {
  readonly mapping: Mapping;
  readonly parent: OpenRecord | null;
  lineRecord: OpenRecord | null = null;
  texts: string[] = [];
  lines: Row[] = [];
  private readonly read: ((texts: string[]) => Value)[];
  private readonly blank: Row;
  private readonly inherited: [column: number, source: number][];

  constructor(
    mapping: Mapping,
    place: Place,
    parent: OpenRecord | null,
    unread: RecordListener['unreadAmount'] = () => undefined,
  ) {
    this.mapping = mapping;
    this.parent = parent;
    const slotOf = (path: string) => {
      const leaf = placeAt(place, path);
      if (!leaf.record) {
        leaf.record = this;
        leaf.slot = this.texts.push('') - 1;
      }
      return leaf.slot;
    };
    const { columns: own, beside = {} } = mapping;
    this.read = [...Object.values(own), ...Object.values(beside)].map((column) =>
      column(slotOf, (path, text) => unread(`${mapping.element}/${path}`, text)),
    );
    const columns = columnsOf(mapping);
    const enclosing = parent ? columnsOf(parent.mapping) : [];
    this.blank = [...columns, ...Object.keys(beside)].map(() => '');
    this.inherited = (mapping.inherits ?? []).map((name) => [columns.indexOf(name), enclosing.indexOf(name)]);
  }

  begin(): void {
    this.texts.fill('');
    this.lines = [];
  }

  row(): Row {
    const { read, texts } = this;
    const row = this.blank.slice();
    const above = row.length - read.length;
    for (let i = 0; i < read.length; i += 1) row[above + i] = read[i]?.(texts) ?? null;
    return row;
  }

  /** Fills the inherited columns once the enclosing row is complete. */
  inherit(row: Row, from: Row): void {
    for (const [column, source] of this.inherited) row[column] = from[source] ?? '';
  }
}
