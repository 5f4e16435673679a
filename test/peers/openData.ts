import { currentYear } from '../../server/utils/clock.ts';
import { companyCode } from '../fixtures/auditFile.ts';
import { firms } from '../fixtures/firms.ts';
import { type AnafFirm, believable } from './anaf.ts';
import { startPeer } from './peer.ts';

/** The statements of a year as the open-data portal publishes them: files by their names, CSV ones explain codes. */
export interface PublishedYear {
  year: number;
  files: Record<string, string | Uint8Array>;
}

/** Workshops like that of `samples/`: with them it has a sector to stand in. */
export const furnitureMakers: AnafFirm[] = Array.from({ length: 40 }, (_, place) => ({
  name: `Mobila ${'ABCDEFGH'[place % 8] ?? ''}${Math.floor(place / 8) + 1} SRL`,
  code: companyCode(2_400_000 + place * 611),
  caen: ['3109'],
}));

const associations = {
  'web_ong.txt': 'CUI,CAEN,I1,I2,I7,I30,I38,I40,I42,I44,I46\n4433775,9499,10,20,5,700,900,850,50,0,3\n',
  'web_ong.csv': [
    'Active imobilizate - total;I1',
    'Active circulante - total;I2',
    'Venituri totale;I38',
    'Cheltuieli totale;I40',
    'Excedent/profit;I42',
    'Deficit/pierdere;I44',
    'Numar mediu de salariati;I46',
  ].join('\r\n'),
};

/** The last four years of the firms that every registry knows, as the tax authority has them, and of an association. */
export const publishedYears: PublishedYear[] = [4, 3, 2, 1].map((ago) => {
  const year = currentYear() - ago;
  const filed = [...firms, ...furnitureMakers].flatMap((firm) => {
    const figures = believable(firm, year);
    return figures.length > 0 ? [[firm.code, firm.caen?.[0], ...figures].join(';')] : [];
  });
  const head = ['CUI', 'CAEN', ...Array.from({ length: 20 }, (_, place) => `I${place + 1}`)].join(';');
  const files = { 'web_uu.txt': [head, ...filed].join('\n'), ...associations };
  return {
    year,
    files: Object.fromEntries(
      Object.entries(files).map(([name, content]) => [name.replace('.', `_an${year}.`), content]),
    ),
  };
});

/** The national open-data portal: its catalogue, and the files that it names. */
export function startOpenData(years = publishedYears, port?: number) {
  return startPeer(
    {
      'GET /api/3/action/package_search': ({ query, headers }) => {
        const found = years.filter(({ year }) => query.get('q')?.includes(String(year)));
        const results = found.map(({ year, files }) => ({
          title: `Situații financiare ${year}`,
          resources: Object.keys(files).map((name) => ({
            name,
            format: name.endsWith('.csv') ? 'CSV' : 'TXT',
            url: `http://${headers.host ?? ''}/dataset/${year}/${encodeURIComponent(name)}`,
          })),
        }));
        return { json: { success: true, result: { count: results.length, results } } };
      },
      'GET /dataset/:year/:name': ({ params }) => {
        const year = years.find((one) => String(one.year) === params.year);
        const file = year?.files[decodeURIComponent(params.name ?? '')];
        return file === undefined ? { status: 404, text: 'Not Found' } : { bytes: Buffer.from(file) };
      },
    },
    port,
  );
}
