import { expect, it } from 'vitest';
import { detailsHtmlToText } from './checkResults.ts';

it.each([
  [null, ''],
  ['Cont <b>401</b><br>Sold&nbsp;5 &lt; 7 &amp;lt; 9', 'Cont 401 Sold 5 < 7 &lt; 9'],
  ['Sold<!--COMPARE:a:401--> greșit.<div class="cv-tips">\n<ul><li>Sfat</li></ul></div>', 'Sold greșit.'],
])('the details %j read %j', (html, text) => {
  expect(detailsHtmlToText(html)).toBe(text);
});
