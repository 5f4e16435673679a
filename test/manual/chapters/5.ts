/*
 * Leads through the reports of one import for chapter 5, nearly all of them under the same path.
 * Where a picture needs it, the window is first made narrower and then a row's text is clicked to
 * open its details.
 */
import type { Scene, Walk } from '../scene.ts';

/**
 * The whole text must match, so '4423' does not hit a longer text that merely contains it. Of
 * several equal ones the first is taken.
 */
const click =
  (text: string) =>
  ({ page }: Walk) =>
    page.getByText(text, { exact: true }).first().click();
/** Wide tables end with their amounts, which a reader must see. */
const narrow =
  (width = 1200) =>
  ({ page }: Walk) =>
    page.setViewportSize({ width, height: 1000 });
/**
 * The bare path is a page too, used for 5.8, 5.10 and 5.11; the others add their report's name.
 */
const sample = '/app/import/:sample';

export const scenes: Scene[] = [
  { sections: ['5'], at: '/app/dashboard-saft' },
  {
    sections: ['5.1'],
    at: `${sample}/balanta`,
    press: [narrow(1040), click('4423')],
    picture: '5-fisa-contului',
    frame: ['role=dialog >> .stats', 'role=dialog >> role=table'],
  },
  { sections: ['5.1'], at: `${sample}/balanta`, press: ['Analiză What-if'] },
  { sections: ['5.2'], at: `${sample}/jurnal` },
  { sections: ['5.3'], at: `${sample}/facturi` },
  { sections: ['5.4'], at: `${sample}/bilant-contabil` },
  {
    sections: ['5.5'],
    at: `${sample}/cash-flow`,
    press: [narrow()],
    picture: '5-cash-flow',
    frame: ['.card:has-text("Sinteza fluxurilor de numerar")'],
    width: 874,
  },
  {
    sections: ['5.6'],
    at: `${sample}/raport-furnizori`,
    press: [narrow(), click('Gaterul Arieșului SRL')],
    picture: '5-furnizor',
    frame: ['.stats', '.card:has-text("Plăți (2)")'],
  },
  { sections: ['5.7'], at: `${sample}/raport-clienti` },
  { sections: ['5.9'], at: `${sample}/comparare-declaratii`, press: ['Vezi'] },
  { sections: ['5.8', '5.10', '5.11'], at: sample },
  { sections: ['5.8'], at: sample, press: ['Trimite pe email'] },
  { sections: ['5.10'], at: `${sample}/raport-narativ` },
];
