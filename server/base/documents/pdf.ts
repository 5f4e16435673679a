/** The drawing kit: what a report imports. */
export {
  drawAdvice,
  drawCards,
  drawCompanyCard,
  drawCounters,
  drawCoverHead,
  drawIndicators,
  drawList,
  drawNotice,
  drawStatBoxes,
  drawTitleBand,
  closingNote,
  fittingSize,
  heading,
  heightOfAdvice,
  hLine,
  keepText,
  roundRect,
  section,
  subtitle,
  type Figure,
} from './pdfBlocks.ts';
export {
  drawBars,
  drawChart,
  drawGauges,
  type Bar,
  type Chart,
  type Gauge,
  type Series,
} from './pdfCharts.ts';
export { addToOutline, drawLink, type OutlineEntry } from './pdfLinks.ts';
export { drawLinePanels, type LinePanel } from './pdfLinePanels.ts';
export { houseFooter, type Footer } from './pdfFooter.ts';
export { fmt, fmtPct, trunc, wholeSentences } from './pdfFormats.ts';
export { ensureSpace, moveDown, newPage, openPdf, pause, type Pdf, type PdfOptions } from './pdfPage.ts';
export { pdfPalette, pdfTints } from './pdfPalette.ts';
export { drawPicture } from './pdfPictures.ts';
export {
  drawTable,
  type StyledRow,
  type StyledText,
  type Table,
  type TableCell,
  type TableColumn,
} from './pdfTable.ts';
export {
  heightOf,
  lineHeight,
  linesOf,
  paragraph,
  shortenedLines,
  write,
  type TextStyle,
} from './pdfText.ts';
