import type { AnafEntry } from '../../../contract/anaf.ts';
import type { BilantIndicators } from '../../../contract/bilant.ts';
import { romanianDate } from '../../../contract/calendar.ts';
import type { OnrcFirmaDetail } from '../../../contract/tradeRegister.ts';
import { noteFailure } from '../../base/outside/outsideService.ts';
import { extractIndicators, getLastFiled } from './bilantApi.ts';
import { askAnaf } from './firmSheets.ts';
import { getFirmaByCui } from './onrcDb.ts';

export type Source = 'ANAF' | 'ONRC' | 'Situații financiare';

export interface CompanyFacts {
  /** Of which day the tax authority's answer is: an earlier one while it is silent. */
  day: string;
  anaf: AnafEntry | null;
  onrc: OnrcFirmaDetail | null;
  /** Of the filed statements, oldest first. */
  years: BilantIndicators[];
  /** The sources that did not answer: nothing of theirs says that there is nothing. */
  silent: Source[];
}

/** What the registries know of one company, asked side by side; the statements of the given years where they are wanted. */
export async function companyFacts(
  cui: string,
  tag: string,
  years?: { first: number; last: number; filed?: number },
): Promise<CompanyFacts> {
  let day = romanianDate();
  const silent = new Set<Source>();
  const [anaf, onrc, indicators] = await Promise.all([
    ask('ANAF', async () => {
      const { entry, lastKnown } = await askAnaf(cui);
      if (!lastKnown) return entry;
      silent.add('ANAF');
      if (entry) day = lastKnown;
      return entry;
    }),
    ask('ONRC', () => getFirmaByCui(cui)),
    years &&
      ask('Situații financiare', async () => {
        const filed = await getLastFiled(cui, years.first, years.last, years.filed);
        if (filed.aniFaraRaspuns.length > 0) silent.add('Situații financiare');
        return filed.years.map(extractIndicators).sort((a, b) => a.an - b.an);
      }),
  ]);
  return { day, anaf, onrc, years: indicators ?? [], silent: [...silent] };

  async function ask<T>(source: Source, work: () => Promise<T>): Promise<T | null> {
    try {
      return await work();
    } catch (error) {
      noteFailure(`[${tag}] ${source}:`, error);
      silent.add(source);
      return null;
    }
  }
}
