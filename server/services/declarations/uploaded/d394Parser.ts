import { leadingNumber, leadingWholeNumber } from '../../../utils/numbers.ts';
import {
  storeDeclaration,
  type Alongside,
  type DeclarationForm,
  type DeclarationParseSummary,
} from './declarationParser.ts';

/** Fills the stored D394 `importId` from its XML file. */
export function parseD394(
  filePath: string,
  importId: number,
  alongside?: Alongside,
): Promise<DeclarationParseSummary> {
  return storeDeclaration(filePath, importId, d394, alongside);
}

export const d394: DeclarationForm = {
  root: 'declaratie394',
  operation: 'op1',
  header: ({ tip_D394, sistemTVA }) => ({
    tip_d394: tip_D394?.slice(0, 20) ?? null,
    sistem_tva: sistemTVA?.slice(0, 20) ?? null,
  }),
  row: (operation) => ({
    tip: operation.tip ?? '',
    tip_partener: operation.tip_partener ?? '',
    cota: leadingNumber(operation.cota),
    cui_partener: withCountry(operation.cuiP, operation.taraP),
    den_partener: operation.denP?.slice(0, 255) ?? '',
    nr_fact: leadingWholeNumber(operation.nrFact) ?? 0,
    baza: leadingNumber(operation.baza),
    tva: leadingNumber(operation.tva),
    tip_document: operation.tip_document ?? '',
  }),
};

/** A number from abroad keeps its country: else it would pass for that of a Romanian company. */
function withCountry(code = '', country = ''): string {
  return /^\d/.test(code) && /^(?!RO)[A-Z]{2}$/.test(country) ? country + code : code;
}
