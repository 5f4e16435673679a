import type { AdvisedResult, CompactResultsPage } from '../../../contract/importViews.ts';

/** Every result whole: in a compact page the later ones tell only what is different. */
export function wholeResults(data: CompactResultsPage['data']): AdvisedResult[] {
  const [first] = data;
  if (!first) return [];
  let result: AdvisedResult = first;
  return data.map((changes) => (result = { ...result, ...changes }));
}

/** The details of a result as plain text, without the advice after them. */
export function detailsHtmlToText(html: string | null): string {
  return (html ?? '')
    .replace(/<\w+ class="cv-tips".*$/s, '')
    .replace(/<!--.*?-->/gs, '')
    .replace(/<[^>]*>/g, ' ')
    .replace(/&(lt|gt|quot|#39|nbsp);/g, (_, name: string) => signs[name] ?? ' ')
    .replaceAll('&amp;', '&')
    .replace(/\s+/g, ' ')
    .trim();
}

const signs: Record<string, string> = { lt: '<', gt: '>', quot: '"', '#39': "'" };
