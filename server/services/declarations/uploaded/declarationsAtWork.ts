import { wasRead, type DeclarationImport } from '../../../../contract/declarations.ts';
import { Refusal } from '../../../utils/refusal.ts';

/** Those that are being read or checked: by its row alone, one whose work broke off looks the same. */
const atWork = new Map<number, number>();

export async function atWorkOn<Result>(declarationId: number, work: () => Promise<Result>): Promise<Result> {
  atWork.set(declarationId, (atWork.get(declarationId) ?? 0) + 1);
  try {
    return await work();
  } finally {
    const others = (atWork.get(declarationId) ?? 1) - 1;
    if (others > 0) atWork.set(declarationId, others);
    else atWork.delete(declarationId);
  }
}

type Known = Pick<DeclarationImport, 'id' | 'status'>;

/** Whether its first results are on their way. */
export const isAtWork = ({ id, status }: Known) => status !== 'verified' && atWork.has(id);

/** For whoever reads its results: before its checks have ended, nothing would seem to be wrong. */
export function requireVerified(declaration: Known): void {
  const { status } = declaration;
  if (status === 'verified') return;
  if (isAtWork(declaration)) {
    throw new Refusal(409, 'Declarația este încă în lucru. Încercați din nou după ce se încheie.');
  }
  throw new Refusal(
    409,
    wasRead({ status })
      ? 'Verificarea declarației s-a întrerupt. Rulați-o din nou în aplicație, la „Verificare D394 / D390”.'
      : 'Fișierul declarației nu a putut fi citit. Trimiteți-l din nou.',
  );
}
