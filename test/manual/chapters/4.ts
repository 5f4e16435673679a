/*
 * Shows the verification results of chapter 4. Two scenes narrow the list through the address, by
 * status and category, and then open the first record left, so the picture depends on that filter.
 */
import type { Scene, Walk } from '../scene.ts';

/** What stands behind the first result. */
const open =
  (record: string) =>
  ({ page }: Walk) =>
    page.getByRole('row').getByRole('button', { name: record }).first().click();
/** Wide tables end with their amounts, which a reader must see. */
const narrow = ({ page }: Walk) => page.setViewportSize({ width: 1200, height: 1000 });
/**
 * The queries of the scenes below are appended to this path; their `%20` is a space, as in
 * 'Facturi dublate'.
 */
const results = '/app/import/:sample/verificari';

export const scenes: Scene[] = [
  { sections: ['4.1'], at: '/app/dashboard-saft' },
  { sections: ['4.1', '4.2', '4.3', '4.4'], at: results },
  {
    sections: ['4.2'],
    at: `${results}?status=eroare&categorie=Facturi%20dublate`,
    press: [narrow, open('Factura')],
    picture: '4-factura-dubla',
    frame: ['role=table'],
    height: 486,
  },
  {
    sections: ['4.2'],
    at: `${results}?status=eroare&categorie=Conturi%20eronate`,
    press: [narrow, open('Nota contabilă')],
    picture: '4-plata',
    frame: ['role=table'],
    height: 345,
  },
  { sections: ['4.3'], at: results, press: ['Salvează'] },
  { sections: ['4.3'], at: '/app/contul-meu' },
];
