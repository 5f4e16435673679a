import { startPeer } from './peer.ts';

/** The statements of a year as the open-data portal publishes them: files by their names, CSV ones explain codes. */
export interface PublishedYear {
  year: number;
  files: Record<string, string | Uint8Array>;
}

/** Two kinds of entity in one year: companies, whose codes everybody knows, and associations. */
export const publishedYears: PublishedYear[] = [
  {
    year: 2023,
    files: {
      'web_uu_an2023.txt': [
        'CUI;CAEN;I1;I2;I7;I10;I13;I14;I15;I18;I19;I20',
        '57120345;4711;120000;340000;150000;310000;982000;991000;905000;72000;0;6',
        '57618731;7112;80000;260000;60000;280000;640000;648000;590000;48700;0;5',
      ].join('\n'),
      'web_ong_an2023.txt':
        'CUI,CAEN,I1,I2,I7,I30,I38,I40,I42,I44,I46\n4433775,9499,10,20,5,700,900,850,50,0,3\n',
      'web_ong_an2023.csv': [
        'Active imobilizate - total;I1',
        'Active circulante - total;I2',
        'Venituri totale;I38',
        'Cheltuieli totale;I40',
        'Excedent/profit;I42',
        'Deficit/pierdere;I44',
        'Numar mediu de salariati;I46',
      ].join('\r\n'),
    },
  },
];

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
