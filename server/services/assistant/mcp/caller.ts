import { firmCode, typedCui } from '../../../../contract/companyCodes.ts';
import { Refusal } from '../../../utils/refusal.ts';

/** Whom a key lets in. */
export interface Caller {
  userId: number;
  /** The one firm that a client's key opens; null for the whole account. */
  scope: string | null;
  /** The client's key itself. */
  connector?: number;
}

/** The code of a firm, however an assistant or a file writes it: "CUI 41 872 368". */
export const firmMeant = (written: string | null) => firmCode(typedCui(written) ?? written);

/** Whatever leads to a firm's data is held against the key first. */
export function requireFirm({ scope }: Caller, cui: string | null): void {
  const code = firmMeant(cui);
  if (scope === null || (code !== '' && code === firmMeant(scope))) return;
  throw new Refusal(
    403,
    `Această cheie de acces este limitată la firma cu CUI ${scope}. Pentru alte firme sunt disponibile doar verificările publice: verifica_cui, date_financiare_anaf, onrc_firma, onrc_cautare.`,
  );
}
