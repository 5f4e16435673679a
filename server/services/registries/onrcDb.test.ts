/*
 * Runs the functions of `onrcDb.ts` against a register loaded from fixtures: ordinary firms, a
 * village of oddly written ones and a hamlet of difficult addresses. It is started once and
 * shared, so what a test does to a table lasts for those after it; two tests drop an index in this
 * way. Most tests ask a question and compare names in their exact order. The last one switches the
 * register off in the settings and on again.
 */
import { afterAll, beforeAll, describe, expect, it, test } from 'vitest';
import { type Address, firmNamed, firms } from '../../../test/fixtures/firms.ts';
import { type Registration, registrationsOf } from '../../../test/fixtures/registerFiles.ts';
import { startTradeRegister } from '../../../test/setup/tradeRegister.ts';
import { settings } from '../../config/settings.ts';
import {
  getAdresaByCodInm,
  getAdresaOptiuni,
  getCaenDenumiri,
  getCaenNote,
  getCompanyConnections,
  getFirmaByCodInm,
  getFirmaByCui,
  getFirmePentruCaen,
  getFirmePentruReprezentant,
  getFirmeTopAdresa,
  getGeoFirme,
  getGeoJudet,
  getGeoJudete,
  getMeta,
  getOnrcPool,
  getPartnersSharingAdministrator,
  getTopAdrese,
  searchCaen,
  searchFirme,
  searchFirmeByAdresa,
  verifyCuiBatch,
} from './onrcDb.ts';
import { relatedPartners } from './relatedPartners.ts';

/** A village of firms that are written in odd ways. */
const village = (number: string, name: string, changes: Partial<Registration> = {}): Registration => ({
  number,
  name,
  code: '',
  since: '2015-04-20',
  at: { judet: 'Vâlcea', localitate: 'Costeşti' },
  states: [1048],
  caen: [],
  led: [],
  ...changes,
});
/**
 * Goes in as year-month-day; the register gives it back as day/month/year, "01/02/1960".
 */
const born = '1960-02-01';
/**
 * The registration number is the handle by which tests ask for one of these. Names go in with
 * mixed case and come out in capitals. Several tests count or list everything in this village, so
 * a firm added here can change what they expect.
 */
const odd = [
  village('J38/1/2015', 'Construct Bujor SRL'),
  village('J38/2/2015', 'A.B. Construct SRL', { code: '0' }),
  village('J38/3/2015', 'Alfa Com S.R.L.', { code: '0' }),
  village('J38/9/2015', 'X.Y. S.R.L.'),
  village('J38/4/2015', 'Unelte \\', { led: [{ name: 'Popa Ana - Maria', born }] }),
  village('J38/5/2015', 'Mutata SRL', { code: '33445566', since: '2015-12-05', states: [1097, 1049] }),
  village('J39/6/2015', 'Mutata SRL', { code: '33445566', since: '2015-02-20', states: [1097, 1049] }),
  village('J38/7/2015', 'Vecina SRL', {
    code: '44556677',
    led: [{ name: 'POPA  ANA-MARIA', born }, { name: 'Fara Zi' }],
  }),
  village('J40/8/2015', 'Departe SRL', {
    code: '55667788',
    led: [{ name: 'Popa Ána Maria', born, localitate: 'Loc. Horezu' }, { name: 'Fara Zi' }],
    states: [],
  }),
  // Since it moved to another county, with another name, another leads it.
  village('J38/51/2015', 'Floarea Reginei SRL', {
    code: '90000044',
    states: [1053, 1084],
    caen: ['0119'],
    led: [{ name: 'Manta Silviu', born }],
  }),
  village('J39/52/2020', 'Petala SRL', {
    code: '90000044',
    at: { judet: 'Argeş', localitate: 'Cotmeana' },
    led: [{ name: 'Neagu Livia', born }],
  }),
  village('J38/53/2015', 'Stupina Manta SRL', { code: '90000055', led: [{ name: 'Manta Silviu', born }] }),
  // On its way: where it is registered next nobody has published yet.
  village('J38/54/2015', 'Caravana SRL', { code: '90000066', states: [1053, 1084] }),
  // It arrived, and was struck off there.
  village('J38/55/2015', 'Cometa SRL', { code: '90000077', states: [1053, 1084] }),
  village('J39/56/2020', 'Cometa SRL', { code: '90000077', states: [1084] }),
  village('J38/42/2015', 'Bambus SRL', { code: '90000088', led: [{ name: 'Xu Li', born }] }),
  village('J38/41/2015', 'Nascut Candva SRL', { code: '90000033', led: [{ name: 'Fara Zi' }] }),
  ...['lichidator', 'administrator judiciar'].map((role, i) =>
    village(`J38/3${i + 1}/2015`, `In Lichidare ${i} SRL`, {
      code: ['90000011', '90000022'][i],
      led: [{ name: 'Sima Victor', role, born }],
    }),
  ),
  ...['Str. Unirii', 'STRADA UNIRII', 'Unirii', 'Bd. Unirii', 'Brâncoveanu', 'Brîncoveanu'].map((strada, i) =>
    village(`J38/2${i}/2015`, `Casa ${i} SRL`, {
      at: { judet: 'Vâlcea', localitate: 'Costeşti', strada, nr: ['2', '10', '9'][i % 3] },
    }),
  ),
];

/** In one village, two firms at each. */
const seats: { at: Partial<Address>; known: boolean }[] = [
  { at: {}, known: false },
  { at: { strada: 'Principală' }, known: false },
  { at: { strada: 'Principală', nr: 'F.N.', bloc: '-', scara: '0' }, known: false },
  { at: { nr: '10' }, known: true },
  { at: { strada: 'Principală', nr: '10' }, known: true },
  { at: { strada: 'Principală nr. 10' }, known: true },
  { at: { nr: 'FN', bloc: 'A1' }, known: true },
];
/**
 * Seven seats with two firms each, registered under J38 and J39. Both firms of a seat share a name
 * that holds its index, so the name of a neighbour tells which seat was matched.
 */
const hamlet = seats.flatMap(({ at }, i) =>
  [38, 39].map((office) =>
    village(`J${office}/6${i}/2015`, `Vatra ${i} SRL`, {
      at: { judet: 'Vâlcea', localitate: 'Pietreni', ...at },
    }),
  ),
);

let register: Awaited<ReturnType<typeof startTradeRegister>>;
beforeAll(async () => {
  // `getMeta` is later expected to count exactly these three lists.
  register = await startTradeRegister([...registrationsOf(firms), ...odd, ...hamlet]);
});
afterAll(() => register.close());

const codeOf = (name: string) => firmNamed(name).code;
const names = (rows: { denumire: string | null }[]) => rows.map(({ denumire }) => denumire);
/**
 * This firm has two registrations, J29/5210/2018 and the current J40/5210/2021, under one code.
 */
const moved = codeOf('Prahova Lemn SRL');

/**
 * Asks for neighbours with the address just as the register holds it. `exact` is set and the firm
 * itself is left out, so the result holds only others.
 */
async function neighboursOf(number: string) {
  const seat = await getAdresaByCodInm(number);
  return searchFirmeByAdresa({
    judet: seat?.adr_judet,
    localitate: seat?.adr_localitate,
    strada: seat?.adr_den_strada,
    nr_strada: seat?.adr_nr_strada,
    bloc: seat?.adr_bloc,
    scara: seat?.adr_scara,
    apartament: seat?.adr_apartament,
    exact: true,
    excludeCodInm: number,
  });
}

describe('a search', () => {
  // Some rows rest on a detail. The list limited to one reads two rows, which are two
  // registrations of one firm and collapse. The search by ten words has an eleventh, "alb", which
  // the firm's name lacks: it is found only because that word is ignored. In "%e" the sign is an
  // ordinary character, and " a " has one letter once trimmed.
  test.each<[string, Parameters<typeof searchFirme>[0], string[]]>([
    ['by a part of the name, however marked', { q: 'băcania dealul' }, ['BACANIA DEALUL VERDE SRL']],
    ['by code with its prefix', { q: 'RO 57120345' }, ['BACANIA DEALUL VERDE SRL']],
    ['by code as audit files pad it', { q: '0057120345' }, ['BACANIA DEALUL VERDE SRL']],
    ['fills its list with different firms', { q: 'mutata srl', limit: 1 }, ['MUTATA SRL']],
    ['finds a firm that moved once', { q: 'prahova lemn' }, ['PRAHOVA LEMN SRL']],
    [
      'puts the whole phrase first',
      { q: 'a.b. construct' },
      ['A.B. CONSTRUCT SRL', 'CONSTRUCT BUJOR SRL', 'RAPID CONSTRUCT SUD SRL'],
    ],
    ['puts the very name first, whatever its form', { q: 'construct bujor' }, ['CONSTRUCT BUJOR SRL']],
    ['knows words that are common in English', { q: 'alfa com srl' }, ['ALFA COM S.R.L.']],
    [
      'whatever is written before and after the name',
      { q: 'S.C. „AB-Construct" S.R.L.', limit: 1 },
      ['A.B. CONSTRUCT SRL'],
    ],
    ['by its first ten words', { q: `${'bacania dealul '.repeat(5)}alb` }, ['BACANIA DEALUL VERDE SRL']],
    ['by short words alone', { q: 'a.' }, ['A.B. CONSTRUCT SRL']],
    ['by a short name, wherever it has its points', { q: 'SC XY SRL' }, ['X.Y. S.R.L.']],
    ['takes no placeholder', { q: '%e' }, []],
    [
      "by a representative and the county's beginning",
      { q: 'lazar mihaela', type: 'reprezentant', judet: 'BISTRITA' },
      ['CLINICA AURORA SRL'],
    ],
    ['by too little', { q: ' a ' }, []],
  ])('%s', async (_what, search, found) => {
    expect(names(await searchFirme(search))).toEqual(found);
  });
});

describe('a firm that moved to another county', () => {
  it('is found by its old name, and judged as it is now', async () => {
    // The old name leads to registration J38/51/2015, whose row is then filled with the data of
    // J39/52/2020. The name that matched stays in `fosta_denumire`.
    expect(await searchFirme({ q: 'Floarea Reginei' })).toMatchObject([
      {
        denumire: 'PETALA SRL',
        fosta_denumire: 'FLOAREA REGINEI SRL',
        cod_inmatriculare: 'J39/52/2020',
        adr_judet: 'Argeş',
        stare: 'funcţiune',
        is_active_flag: 1,
        is_negative: false,
      },
    ]);
    expect((await searchFirme({ q: 'petala' }))[0]).not.toHaveProperty('fosta_denumire');
    // A code finds both registrations. The active one stands first, and the other, which would
    // bring the old name along, gives way when the two become one row.
    expect((await searchFirme({ q: '90000044' }))[0]).not.toHaveProperty('fosta_denumire');
    // The old seat was in this locality, the present one is in another county, so the firm no
    // longer counts as a neighbour here.
    const neighbours = names(await searchFirmeByAdresa({ judet: 'Vâlcea', localitate: 'Costeşti' }));
    expect(neighbours).toContain('STUPINA MANTA SRL');
    expect(neighbours).not.toContain('FLOAREA REGINEI SRL');
    // Only the old registration had this activity; the current one has none.
    expect(await getFirmePentruCaen('0119')).toEqual([]);
  });

  it('has nothing to do with who led it before', async () => {
    const his = ['STUPINA MANTA SRL'];
    expect(names(await searchFirme({ q: 'manta silviu', type: 'reprezentant' }))).toEqual(his);
    expect(names(await getFirmePentruReprezentant('manta silviu'))).toEqual(his);
    expect(await getCompanyConnections('J38/53/2015')).toMatchObject({ persoane: [], total_firme: 0 });
    // Asked from both sides, since the firm that moved may be the one in question or one of the
    // partners. The person they had in common leads only the old registration.
    expect(await getPartnersSharingAdministrator('90000055', ['90000044'])).toEqual([]);
    expect(await getPartnersSharingAdministrator('90000044', ['90000055'])).toEqual([]);
  });

  it('is in no trouble on its way there, unless it is struck off where it arrived', async () => {
    // States 1053 and 1084 without a newer registration: the firm is still moving, and 1084 is not
    // held against it.
    const moving = { stare: 'mutare sediu în alt judeţ', is_negative: false };
    expect(await searchFirme({ q: 'caravana' })).toMatchObject([moving]);
    expect(await verifyCuiBatch(['90000066'])).toMatchObject([{ has_negative_status: false }]);
    // The verdict on the firm takes its states together, that in the history takes them one at a
    // time, where 1084 is negative.
    expect(await getFirmaByCui('90000066')).toMatchObject({
      has_negative_status: false,
      history: [{ stare_cod: 1084, is_negative: true }],
    });
    // The registration of 2020 is the later one and has 1084 without 1053, so nothing speaks of a
    // move any more.
    const struckOff = { stare: 'radiată', is_negative: true };
    expect(await searchFirme({ q: 'cometa' })).toMatchObject([struckOff]);
    expect(await verifyCuiBatch(['90000077'])).toMatchObject([{ has_negative_status: true }]);
  });
});

describe("a firm's sheet", () => {
  it('is that of the current registration, whichever way the code is written', async () => {
    const sheet = await getFirmaByCui(`ro ${moved}`);
    // The code is shared by both registrations, so both are in the history, the current one first.
    // People and activities are those of the current number only.
    expect(sheet).toMatchObject({
      current: { cod_inmatriculare: 'J40/5210/2021', stare_cod: 1048, is_active: true },
      history: [{ cod_inmatriculare: 'J40/5210/2021' }, { cod_inmatriculare: 'J29/5210/2018' }],
      reprezentanti_legali: [
        { persoana_imputernicita: 'DOBRE MARIUS-ILIE', data_nastere: '09/09/1980 00:00:00' },
      ],
      caen: [
        { cod_caen: '4673', denumire_caen: 'Comerţ cu ridicata al lemnului şi materialelor de construcţii' },
      ],
    });
    // No digits, a zero and an unknown code all give null instead of an error.
    expect([await getFirmaByCui('RO'), await getFirmaByCui('0'), await getFirmaByCui('99')]).toEqual([
      null,
      null,
      null,
    ]);
  });

  it('of an old registration stays with it', async () => {
    const sheet = await getFirmaByCodInm('J29/5210/2018');
    // Here `current` means the registration that was asked for, even though the firm goes on under
    // another number.
    expect(sheet?.current).toMatchObject({
      stare_cod: 1084,
      is_negative: true,
      is_transfer: false,
      adr_judet: 'Prahova',
    });
    expect(sheet?.history).toHaveLength(2);
    // Without a code it has no others, though another firm has none either.
    const without = await getFirmaByCodInm('J38/2/2015');
    // Other firms of the village have the code "0" or none as well; one entry in the history shows
    // that they aren't taken for the same firm.
    expect(without).toMatchObject({ current: { cui: '' }, history: { length: 1 } });
  });

  it('takes the later of two dates, and knows a transfer by its headline', async () => {
    // Both registrations are of 2015, so the full date decides: 5 December against 20 February.
    // Compared as written, "20/02/2015" would wrongly come out later than "05/12/2015". The
    // headline is 1097 because it is higher than 1049, which still makes the firm negative.
    expect(await getFirmaByCui('33445566')).toMatchObject({
      current: { data_inmatriculare: '05/12/2015', stare_cod: 1097, is_negative: true, is_transfer: true },
      has_negative_status: true,
    });
  });
});

describe('a list of firms', () => {
  it('gets an entry for each code, those unknown too', async () => {
    const codes = [
      'RO57120345',
      57120345,
      ' 0057120345',
      '5',
      '12345678901',
      moved,
      codeOf('Nova Agro Cereale SRL'),
      codeOf('Brutăria Spicul Câmpiei SRL'),
      '99999999',
    ];
    const entries = await verifyCuiBatch(codes);
    // Nine codes give six entries. The first two are the same code once the prefix is gone, while
    // the padded one keeps its zeros and an entry of its own. "5" and the code of eleven digits
    // get none, but the well-formed unknown code is answered with `found: false`.
    expect(entries).toMatchObject([
      {
        cui: '57120345',
        found: true,
        reprezentanti: [{ nume: 'ARDELEAN CRISTINA', calitate: 'administrator' }],
      },
      { cui: '0057120345', found: true, denumire: 'BACANIA DEALUL VERDE SRL' },
      { cui: moved, cod_inmatriculare: 'J40/5210/2021', is_active: true, caen: [{ cod: '4673' }] },
      { stare_cod: 1107, stare_onrc: 'procedura insolvenţei, insolvenţă', has_negative_status: true },
      { stare_cod: 1048, stare_onrc: 'funcţiune, procedura insolvenţei', has_negative_status: true },
      { cui: '99999999', found: false, denumire: null, stari: [] },
    ]);
    // Found, though the register has no state for it: the headline is null and the firm isn't
    // called active.
    expect(await verifyCuiBatch(['55667788'])).toMatchObject([
      { found: true, stare_cod: null, is_active: false },
    ]);
  });

  it('shares administrators when name and birth date agree', async () => {
    const partners = ['RO55667788', '44556677', moved, '57120345'];
    // The two names differ in spaces, hyphen and accent and still agree, as does the birth date.
    // Both firms also have a person without a birth date under one name, who doesn't count as
    // shared. The firm's own code among the partners gives no match.
    expect(await getPartnersSharingAdministrator('44556677', partners)).toEqual([
      {
        cui_partener: '55667788',
        denumire_partener: 'DEPARTE SRL',
        cod_inmatriculare_partener: 'J40/8/2015',
        admin_nume: 'POPA  ANA-MARIA',
        admin_data_nastere: '01/02/1960',
        admin_localitate_nastere: '',
        calitate_self: 'administrator',
        calitate_partner: 'administrator',
      },
    ]);
    // Of whom only a name is known, or a liquidator, nobody can say that he shares none.
    expect(await relatedPartners('44556677', ['90000033', '90000011', moved])).toEqual({
      matches: [],
      isKnown: true,
      unverified: ['90000033', '90000011'],
    });
  });
});

describe('people and activities', () => {
  it('finds the firms of a person by name, date or both', async () => {
    // The time after the date must not matter to the comparison.
    const exact = { exact: true, data_nastere: '01/02/1960 10:00:00' };
    expect(names(await getFirmePentruReprezentant('Popa Ana-Maria', 50, exact))).toEqual([
      'UNELTE \\',
      'VECINA SRL',
      'DEPARTE SRL',
    ]);
    // Three firms fit, and the limit cuts the list to two.
    expect(names(await getFirmePentruReprezentant('popa ana', 2))).toEqual(['UNELTE \\', 'VECINA SRL']);
    // With `exact` the name must be whole; a beginning is not enough, even with the right date.
    expect(await getFirmePentruReprezentant('Popa Ana', 50, exact)).toEqual([]);
    expect(await getFirmePentruReprezentant('Al')).toEqual([]);
    // No index leads to the middle of a name.
    expect(names(await getFirmePentruReprezentant('xu l'))).toEqual(['BAMBUS SRL']);
    // The same person as above, but the term starts inside the name, and short words are looked up
    // only from its beginning.
    expect(await getFirmePentruReprezentant('u Li')).toEqual([]);
  });

  it("connects a firm with its people's others, not with its own past", async () => {
    const connections = await getCompanyConnections('J38/7/2015');
    // The firm asked about isn't listed among its own connections. `total_firme` counts the two
    // others, and the person without a birth date is reported as skipped.
    expect(connections).toMatchObject({
      persoane: [
        {
          nume: 'POPA  ANA-MARIA',
          firme: [{ denumire: 'UNELTE \\' }, { denumire: 'DEPARTE SRL', stare: null }],
        },
      ],
      total_firme: 2,
      total_persoane: 1,
      skipped_fara_dob: 1,
    });
    // The earlier registration of this firm has another number but the same code, so it isn't one
    // of the connected firms.
    const ofMoved = await getCompanyConnections('J40/5210/2021');
    expect(ofMoved.persoane.map(({ firme }) => names(firme))).toEqual([['VLAD TRANSPORT INTERN SRL']]);
  });

  it('knows the holder of a sole trade, and who of his firms is in trouble though it is active', async () => {
    const company = codeOf('Apicultura Blaj SRL');
    const trade = codeOf('Crăciun Matei PFA');
    // The holder of a sole trade stands in another table than administrators do, so this match has
    // to join the two.
    const [shared] = await getPartnersSharingAdministrator(company, [trade]);
    expect(shared).toMatchObject({
      cui_partener: trade,
      admin_nume: 'CRACIUN MATEI',
      calitate_partner: 'titular',
    });
    // In the expected order: active firms by name, then the one without a state. Three are active
    // and negative at once, because another state stands beside the active one.
    const states = [
      ['APICULTURA BLAJ SRL', 'funcţiune', false],
      ['BRUTARIA SPICUL CAMPIEI SRL', 'funcţiune, procedura insolvenţei', true],
      ['CRACIUN MATEI PFA', 'funcţiune', false],
      ['MOARA BLAJULUI SRL', 'funcţiune, radiată', true],
      ['TIPOGRAFIA TARNAVELOR SRL', 'funcţiune, dizolvare', true],
      ['LIVADA SECASULUI SRL', null, false],
    ];
    const shown = (rows: { denumire: string; stare: string | null; is_negative: boolean }[]) =>
      rows.map(({ denumire, stare, is_negative }) => [denumire, stare, is_negative]);
    expect(shown(await searchFirme({ q: 'craciun matei', type: 'reprezentant' }))).toEqual(states);
    const number = (await getFirmaByCui(trade))?.current.cod_inmatriculare ?? '';
    const { persoane } = await getCompanyConnections(number);
    // The same list without the trade itself, which is the firm asked about.
    expect(shown(persoane[0]?.firme ?? [])).toEqual(states.filter(([name]) => name !== 'CRACIUN MATEI PFA'));

    // As loads before gave it no index of the holders' names.
    await getOnrcPool().exec('ALTER TABLE onrc_reprezentanti_if DROP INDEX ft_nume');
    // Without the index the first query fails and is repeated with a LIKE for each word on the
    // holders' table. The words are given in the other order to show that it doesn't matter there
    // either.
    expect(shown(await searchFirme({ q: 'matei craciun', type: 'reprezentant' }))).toEqual(states);
    expect(names(await getFirmePentruReprezentant('craciun mat'))).toContain('CRACIUN MATEI PFA');
  });

  it('takes no liquidator for an administrator whom firms share', async () => {
    // Both firms are led by the same person with the same birth date, so only the roles,
    // liquidator and judicial administrator, keep them apart.
    expect(await getPartnersSharingAdministrator('90000011', ['90000022'])).toEqual([]);
    expect(await getCompanyConnections('J38/31/2015')).toMatchObject({
      persoane: [],
      skipped_lichidatori: 1,
    });
  });

  it('knows activities in their newest version, and who may do them', async () => {
    // Each code comes once, in the latest version that has it: 4711 in version 3, 4730 in version
    // 2. Only these two fit, though three were allowed.
    expect(
      (await searchCaen({ q: '47', limit: 3 })).map(({ cod, versiune_caen }) => [cod, versiune_caen]),
    ).toEqual([
      ['4711', 3],
      ['4730', 2],
    ]);
    expect((await searchCaen({ q: 'contabilitate' })).map(({ cod }) => cod)).toEqual(['6920']);
    // The space after the code is dropped, and the map is keyed by the bare code.
    expect((await getCaenDenumiri(['6920 ', '9999'])).get('6920')).toMatch(/consultanţă fiscală$/);
    expect(await getCaenNote('6920 ')).toMatchObject({
      cod: '6920',
      versiune_caen_denumire: 3,
      include: null,
    });
    // Text that isn't a code and a code that doesn't exist are both answered with null.
    expect([await getCaenNote('692a'), await getCaenNote('9999')]).toEqual([null, null]);
    const builders = await getFirmePentruCaen('4120');
    // Firms that are no longer active are listed too, after the active ones.
    expect(builders.map(({ denumire, is_active }) => [denumire, is_active])).toEqual([
      ['DEZVOLTARI URBANE NORD SRL', true],
      ['RAPID CONSTRUCT SUD SRL', false],
    ]);
  });
});

describe('addresses', () => {
  it('finds neighbours, however the address is typed', async () => {
    // Typed without the county's diacritics, in lower case and with the street's bare name, yet it
    // must lead to the address as registered.
    const typed = { judet: 'BISTRITA-NASAUD', localitate: 'bistrita', strada: 'gării', nr_strada: '31' };
    expect(names(await searchFirmeByAdresa(typed))).toEqual(['CLINICA AURORA SRL']);
    // As earlier loads left it. The answer to the very same question is kept.
    await getOnrcPool().exec('ALTER TABLE onrc_firme DROP INDEX idx_adresa');
    // The other limit makes this a new question, so the database is really asked without the
    // index.
    expect(names(await searchFirmeByAdresa({ ...typed, limit: 9 }))).toEqual(['CLINICA AURORA SRL']);
    const neighbours = await neighboursOf('J40/5210/2021');
    expect(neighbours).toHaveLength(9);
    // The struck off firm is still a neighbour, but comes last.
    expect(neighbours.at(-1)).toMatchObject({ denumire: 'RAPID CONSTRUCT SUD SRL', stari: [{ cod: 1084 }] });
    // A county alone is too wide to name neighbours, so the list is empty.
    expect(await searchFirmeByAdresa({ judet: 'Cluj' })).toEqual([]);
  });

  test.each(seats.map((one, i) => ({ i, ...one })))(
    'knows neighbours at $at: $known',
    async ({ i, known }) => {
      // The firm that asks is left out, so one name remains where the seat is precise enough and
      // none where it isn't. A street without a number doesn't identify a seat, nor do fillers
      // such as "F.N.", "-" or "0". A block does, and so does a number written into the street.
      expect(names(await neighboursOf(`J38/6${i}/2015`))).toEqual(known ? [`VATRA ${i} SRL`] : []);
    },
  );

  it('offers each value of the next level once, with all its written forms', async () => {
    const place = { judet: 'Vâlcea', localitate: 'Costeşti' };
    const streets = await getAdresaOptiuni(place);
    // Six firms have a street here: two spellings of one name and four of the other. Firms without
    // a street add no option.
    expect(streets).toMatchObject({ nivel: 'strada', optiuni: [{ n: 2 }, { n: 4 }], sarite: [] });
    const unirii = streets?.optiuni[1]?.variante ?? [];
    expect(unirii).toHaveLength(4);
    const numbers = await getAdresaOptiuni({ ...place, strada: unirii });
    // Sorted as numbers; as texts "10" would come before "2". The number 2 occurs at two firms and
    // is offered once.
    expect(numbers?.optiuni.map(({ v }) => v)).toEqual(['2', '9', '10']);
    // No firm at this number has a block, staircase or flat, so these levels are skipped and no
    // next one remains.
    expect(await getAdresaOptiuni({ ...place, strada: unirii, nr: '9' })).toEqual({
      nivel: null,
      optiuni: [],
      sarite: ['bloc', 'scara', 'ap'],
    });
    // Four firms are on this street: a limit of exactly four must not promise more, a limit of
    // three must.
    expect((await getGeoFirme({ ...place, strada: unirii, limit: 4 })).hasMore).toBe(false);
    expect((await getGeoFirme({ ...place, strada: unirii, limit: 3 })).hasMore).toBe(true);
  });

  it('counts the crowded ones whole, and lists who is still there', async () => {
    expect(await getTopAdrese()).toMatchObject([
      { adr_den_strada: 'Bulevardul Unirii', adr_apartament: '14', nr_firme: 10 },
    ]);
    // One fewer than the ten counted above, as the list leaves out a firm that the count includes.
    expect((await getFirmeTopAdresa(1))?.results).toHaveLength(9);
    expect(await getFirmeTopAdresa(7)).toBeNull();
  });

  it('counts active firms by county and locality', async () => {
    expect((await getGeoJudete()).slice(0, 2)).toEqual([
      { judet: 'Bucureşti', total: 9 },
      { judet: 'Alba', total: 6 },
    ]);
    // The spaces around the county's name are ignored. The empty objects check only that there are
    // six localities, with the first one named.
    expect(await getGeoJudet(' Cluj ')).toMatchObject({
      total_active: 26,
      total_localitati: 6,
      localitati: [{ localitate: 'Cluj-Napoca' }, {}, {}, {}, {}, {}],
    });
    expect(await getGeoFirme({ judet: 'Cluj', q: 'dealul' })).toMatchObject({
      firme: [
        {
          adresa: 'Str. Horea, nr. 21',
          caen_obiect: { cod: '4637', total: 2 },
          administratori: 'ARDELEAN CRISTINA',
        },
      ],
    });
  });
});

it('tells the load that it comes from', async () => {
  // Counts registrations, not firms: one that moved adds a row for each of its numbers.
  expect(await getMeta()).toMatchObject({
    data_export: '2026.04',
    rows_firme: registrationsOf(firms).length + odd.length + hamlet.length,
  });
});

it('refuses at once where there is no register', async () => {
  settings.onrc.configured = false;
  const asked = Promise.all([searchFirme({ q: 'alfa' })]);
  // A register that is configured but not yet loaded is refused with 503 too, so the message is
  // what tells the two apart.
  await expect(asked).rejects.toMatchObject({
    status: 503,
    message: 'Registrul comerțului nu este configurat.',
  });
  // Put back because the settings are shared by the whole file.
  settings.onrc.configured = true;
});
