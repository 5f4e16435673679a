/*
 * Maps a D390 XML file onto the same fields a D394 fills and leaves the storing to
 * `storeDeclaration`; the rate, VAT and invoice count are set to 0 for each operation.
 */
import { leadingNumber } from '../../../utils/numbers.ts';
import {
  storeDeclaration,
  type Alongside,
  type DeclarationForm,
  type DeclarationParseSummary,
} from './declarationParser.ts';

/** Fills the stored D390 `importId` from its XML file. */
export function parseD390(
  filePath: string,
  importId: number,
  alongside?: Alongside,
): Promise<DeclarationParseSummary> {
  return storeDeclaration(filePath, importId, d390, alongside);
}

export const d390: DeclarationForm = {
  root: 'declaratie390',
  operation: 'operatie',
  // Marks the stored declaration as a D390, in the field that a D394 fills from its own header.
  header: () => ({ tip_d394: 'D390' }),
  row: (operation) => ({
    tip: operation.tip ?? '',
    // The partner's country.
    tip_partener: operation.tara ?? '',
    cota: 0,
    cui_partener: operation.codO ?? '',
    den_partener: operation.denO?.slice(0, 255) ?? '',
    nr_fact: 0,
    baza: leadingNumber(operation.baza),
    tva: 0,
    tip_document: '',
  }),
};
