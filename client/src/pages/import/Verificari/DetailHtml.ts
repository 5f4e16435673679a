import DOMPurify, { type Config } from 'dompurify';
import { h, type FunctionalComponent } from 'vue';

/** The markup that checks write, and no other: what they quote from a file never acts as markup. */
const allowed: Config = {
  ALLOWED_TAGS: [
    ...['strong', 'em', 'small', 'code', 'br', 'div', 'ul', 'li', 'details', 'summary', 'a'],
    ...['table', 'thead', 'tbody', 'tr', 'th', 'td'],
  ],
  ALLOWED_ATTR: ['class', 'style', 'data-wkd-date', 'href', 'target'],
  ALLOWED_URI_REGEXP: /^(?:#$|https:\/\/)/,
  ADD_URI_SAFE_ATTR: ['data-wkd-date', 'target'],
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
};

/** Details of a result, cleaned when they are drawn. */
const DetailHtml: FunctionalComponent<{ html: string }> = ({ html }) =>
  h('span', { innerHTML: DOMPurify.sanitize(html, allowed) });
DetailHtml.props = ['html'];

export default DetailHtml;
