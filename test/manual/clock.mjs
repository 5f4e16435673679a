// Loaded before everything else: time begins at one and the same moment and all but stands still, so that the
// pictures of two runs show the same days and hours.
const SystemDate = Date;
const began = SystemDate.now();
const first = SystemDate.parse('2025-10-22T10:30:00+03:00');
const now = () => first + Math.floor((SystemDate.now() - began) / 1000);

globalThis.Date = class Date extends SystemDate {
  constructor(...parts) {
    if (parts.length === 0) super(now());
    else super(...parts);
  }
  static now() {
    return now();
  }
};
