import { cleanCompanyCui } from '../../../../contract/companyCodes.ts';
import { text, whole, wholeNumber } from './columns.ts';
import type { Column, Mapping } from './records.ts';

/** The columns of the import's own row, and the country whose schema the file follows. */
export const header: Mapping = {
  element: 'Header',
  columns: {
    cui: (slotOf) => {
      const slot = slotOf('Company/RegistrationNumber');
      return (texts) => cleanCompanyCui(texts[slot] ?? '').slice(0, 20);
    },
    company_name: text('Company/Name', 255),
    perioada: period(({ start, end }) => `${label(start)} - ${label(end)}`),
    period_start: period(({ start }) => start.month),
    period_start_year: period(({ start }) => start.year),
    period_end: period(({ end }) => end.month),
    period_end_year: period(({ end }) => end.year),
    currency: text('DefaultCurrencyCode', 10, 'RON'),
    tax_accounting_basis: text('TaxAccountingBasis', 50),
    header_comment: text('HeaderComment', 255),
    segment_index: whole('SegmentIndex'),
    total_segments: whole('TotalSegmentsInsequence'),
    software: text('SoftwareID', 255),
    company_tax_type: text('Company/TaxRegistration/TaxType', 20),
    company_email: text('Company/Contact/Email', 255),
    country: text('AuditFileCountry'),
  },
};

/** What to say of a file that names another country than Romania; one that names none passes. */
export function otherCountry(country: string): string | null {
  if (country === '' || country.startsWith('RO')) return null;
  return `Fișierul SAF-T este întocmit pentru altă țară (${country}), nu este o declarație D406`;
}

interface Month {
  month: number;
  year: number;
  /** Taken from a date, whose zeros show in the label. */
  dated: boolean;
}

/** The selected dates when both are given, else the numbers of the period. */
function period(part: (period: { start: Month; end: Month }) => string | number): Column {
  return (slotOf, unread) => {
    const dates = ['SelectionStartDate', 'SelectionEndDate'].map((name) =>
      slotOf(`SelectionCriteria/${name}`),
    );
    const numbers = ['PeriodStart', 'PeriodStartYear', 'PeriodEnd', 'PeriodEndYear'].map((name) =>
      whole(`SelectionCriteria/${name}`)(slotOf, unread),
    );
    return (texts) => {
      const [start = '', end = ''] = dates.map((slot) => texts[slot] ?? '');
      if (start !== '' && end !== '') return part({ start: monthOf(start), end: monthOf(end) });
      const [month = 0, year = 0, endMonth = 0, endYear = 0] = numbers.map((read) => Number(read(texts)));
      return part({
        start: { month, year, dated: false },
        end: { month: endMonth, year: endYear, dated: false },
      });
    };
  };
}

function monthOf(date: string): Month {
  const [year = '', month = ''] = date.split('-');
  return { month: wholeNumber(month), year: wholeNumber(year), dated: true };
}

function label({ month, year, dated }: Month): string {
  return dated ? `${month}/${year}` : `${month || ''}/${year || ''}`;
}
