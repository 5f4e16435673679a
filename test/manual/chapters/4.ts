import type { Scene, Walk } from '../scene.ts';

const open =
  (row: string) =>
  ({ page }: Walk) =>
    page.getByText(row).first().click();
const results = '/app/import/:sample/verificari';

export const scenes: Scene[] = [
  { sections: ['4.1'], at: '/app/dashboard-saft' },
  { sections: ['4.1', '4.2', '4.3', '4.4'], at: results },
  {
    sections: ['4.2'],
    at: `${results}?status=eroare&categorie=Facturi%20dublate`,
    press: [open('Factura cumpărare GA 2214')],
    picture: '4-factura-dubla',
    frame: ['role=table'],
    width: 900,
  },
  {
    sections: ['4.2'],
    at: `${results}?status=eroare&categorie=Conturi%20eronate`,
    press: [open('ID Supplier = ID propriu')],
    picture: '4-plata',
    frame: ['role=table'],
    width: 900,
    height: 300,
  },
  { sections: ['4.3'], at: results, press: ['Salvează'] },
  { sections: ['4.3'], at: '/app/contul-meu' },
];
