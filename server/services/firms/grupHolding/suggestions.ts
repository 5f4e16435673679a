import type { GroupRoutes, HoldingGroup, MemberSuggestion } from '../../../../contract/groups.ts';
import type { OnrcAdminMatch } from '../../../../contract/tradeRegister.ts';
import { noteFailure } from '../../../base/outside/outsideService.ts';
import { firmCode } from '../../../../contract/companyCodes.ts';
import { companiesOf } from '../../books/index.ts';
import { answersOfToday } from '../../registries/answersOfToday.ts';
import { getPartnersSharingAdministrator } from '../../registries/onrcDb.ts';

/** Companies of the user's files that share a legal representative with a member of the group. */
export async function suggestMembers(
  userId: number,
  { firme }: HoldingGroup,
): Promise<GroupRoutes['GET /grupuri/:id/sugestii']> {
  const members = firme.map(({ cui }) => firmCode(cui));
  const others = (await companiesOf(userId)).filter(({ cui }) => !members.includes(cui));
  if (members.length === 0 || others.length === 0) return { sugestii: [], surse_fara_raspuns: [] };
  const names = new Map(others.map(({ cui, name }) => [cui, name]));
  const codes = [...names.keys()].sort().join(' ');
  const questions = members.map((member) => `${member} ${codes}`);
  const { answers, unanswered } = await related(questions);
  const found = new Map<string, MemberSuggestion>();
  for (const { cui_partener, denumire_partener, admin_nume } of [...answers.values()].flat()) {
    const cui = firmCode(cui_partener);
    if (cui === '' || found.has(cui)) continue;
    const denumire = names.get(cui) || denumire_partener || cui;
    found.set(cui, { cui, denumire, motiv: admin_nume || 'administrator/asociat comun' });
  }
  return {
    sugestii: [...found.values()],
    surse_fara_raspuns: unanswered.length > 0 ? ['Registrul comerțului'] : [],
  };
}

/** By a member's code and those of all who may be related to it. */
const related = answersOfToday(async (questions) => {
  const answers = new Map<string, OnrcAdminMatch[]>();
  for (const question of questions) {
    const [member = '', ...others] = question.split(' ');
    try {
      answers.set(question, await getPartnersSharingAdministrator(member, others));
    } catch (error) {
      noteFailure('[Grup Sugestii]', error);
      // Whoever leaves one question unanswered would have us wait for each of the others.
      break;
    }
  }
  return answers;
});
