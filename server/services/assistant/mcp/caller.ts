import { firmCode } from '../../../../contract/companyCodes.ts';
import { Refusal } from '../../../utils/refusal.ts';

/** Whom a key lets in. */
export interface Caller {
  userId: number;
  /** The one firm that a client's key opens; null for the whole account. */
  scope: string | null;
  /** The client's key itself. */
  connector?: number;
}

/** Whatever leads to a firm's data is held against the key first. */
export function requireFirm({ scope }: Caller, cui: string | null): void {
  if (scope === null || firmCode(cui) === firmCode(scope)) return;
  throw new Refusal(
    403,
    `Această cheie de acces este limitată la firma cu CUI ${scope}. Pentru alte firme sunt disponibile doar verificările publice: verifica_cui, date_financiare_anaf, onrc_firma, onrc_cautare.`,
  );
}
