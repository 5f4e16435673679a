import PDFDocument from 'pdfkit';
import { vi } from 'vitest';

export interface DrawnText {
  /** Counted from 1. */
  page: number;
  text: string;
  x: number;
  y: number;
  right: number;
}

/** Collects what is written into PDF documents from now on, with its place on the page. */
export function watchPdfs() {
  const texts: DrawnText[] = [];
  const pages = new Map<object, number>();
  const write: (this: unknown, ...values: unknown[]) => unknown = PDFDocument.prototype.text;

  vi.spyOn(PDFDocument.prototype, 'text').mockImplementation(function (this: unknown, ...values: unknown[]) {
    if (this instanceof PDFDocument) {
      const [text, x = this.x, y = this.y] = values;
      const page = pages.get(this.page) ?? pages.size + 1;
      pages.set(this.page, page);
      const right = Number(x) + this.widthOfString(String(text));
      texts.push({ page, text: String(text), x: Number(x), y: Number(y), right });
    }
    return write.apply(this, values);
  });

  return {
    texts,
    /** The texts of each page, line by line as they were written. */
    pages: () =>
      [...pages.values()].map((page) => texts.filter((one) => one.page === page).map(({ text }) => text)),
    find: (text: string) => texts.filter((one) => one.text === text),
  };
}
