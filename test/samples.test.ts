/*
 * Checks the declarations in `samples/` against the rules their receiver applies. `sample` finds a
 * file by the start of its name and reads its XML as one string; the audit file and the D394 then
 * go through rule fixtures that list faults, while the D390 and the D300 are parsed and their
 * totals added up again here.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { xmlPieces } from '../server/base/files/pdfXmlExtractor.ts';
import { parseXmlTree } from '../server/base/files/xmlTree.ts';
import { auditFile } from './fixtures/auditFile.ts';
import { faultsOfAuditFile } from './fixtures/auditFileRules.ts';
import { faultsOfD394 } from './fixtures/d394Rules.ts';

const folder = join(import.meta.dirname, '../samples');

async function sample(kind: string): Promise<string> {
  const name = readdirSync(folder).find((one) => one.startsWith(kind)) ?? '';
  let text = '';
  for await (const piece of xmlPieces(join(folder, name))) text += piece;
  return text;
}

describe('the tax authority takes', () => {
  it('the sample audit file, and those of the tests', async () => {
    // The generated audit file passes the same rules, so the fixture other tests build on is held
    // to them too.
    for (const xml of [await sample('D406'), auditFile().next().xml()]) {
      expect(faultsOfAuditFile(xml)).toEqual([]);
    }
  });

  it('the sample D394', async () => expect(faultsOfD394(await sample('D394'))).toEqual([]));

  it('the sample D390', async () => {
    const { attributes, children } = parseXmlTree(await sample('D390'));
    // The summary has to be the first child, since everything after it counts as an operation.
    const [summary, ...operations] = children.map((child) => child.attributes);
    const total = operations.reduce((sum, { baza }) => sum + Number(baza), 0);
    expect(summary).toMatchObject({ nrOPI: String(operations.length), total_baza: String(total) });
    const declarant = { nume_declar: 'Pop', prenume_declar: 'Ana', functie_declar: 'Administrator' };
    // The control total adds the number of operations to their bases: two operations of 100 and
    // 250 give 2 + 350 = 352.
    expect(attributes).toMatchObject({ ...declarant, totalPlata_A: String(operations.length + total) });
  });

  it('the sample D300', async () => {
    const { attributes } = parseXmlTree(await sample('D300'));
    expect(attributes.xmlns).toMatch(/:v10$/);
    const demanded = `luna an cui den adresa nume_declar prenume_declar functie_declar caen banca cont tip_decont pro_rata
      nr_evid bifa_cereale bifa_mob bifa_disp bifa_cons solicit_ramb bifa_interne depusReprezentant temei`;
    // A missing attribute and an empty one both count as absent, and a failure lists their names.
    expect(demanded.split(/\s+/).filter((name) => !attributes[name])).toEqual([]);
    // Every attribute that starts with R and a digit enters the sum, whatever column it stands
    // for.
    const rows = Object.entries(attributes).filter(([name]) => /^R\d/.test(name));
    expect(Number(attributes.totalPlata_A)).toBe(rows.reduce((sum, [, amount]) => sum + Number(amount), 0));
  });
});
