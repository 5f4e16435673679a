import { onScopeDispose, ref, watch } from 'vue';
import type { InvoiceRow } from '../../../../contract/importViews.ts';
import { apiClient } from '../../api/client.ts';
import { usePagedLoad } from '../../ui/index.ts';

export type InvoiceKind = 'purchase' | 'sales';

/** What the page says of purchases and of sales. */
export const invoiceTexts: Record<InvoiceKind, { partner: string; placeholder: string; none: string }> = {
  purchase: {
    partner: 'Furnizor',
    placeholder: 'Caută după nr. factură sau furnizor...',
    none: 'Nicio factură de achiziție',
  },
  sales: {
    partner: 'Client',
    placeholder: 'Caută după nr. factură sau client...',
    none: 'Nicio factură de vânzare',
  },
};

/** The partner's name, or the code when the file's partner list does not have it. */
export function partnerOf({ partner_name, supplier_id, customer_id }: InvoiceRow): string | null | undefined {
  return partner_name || supplier_id || customer_id;
}

/** The invoices of one kind, fifty at a time. A search asks for its first page once the typing rests. */
export function useInvoices(importId: string, kind: InvoiceKind, startSearch = '') {
  const search = ref(startSearch);
  const list = usePagedLoad(
    async (page, wanted) => (await apiClient.getFacturi(importId, kind, page, 50, wanted)).data,
    () => search.value,
  );

  let timer: ReturnType<typeof setTimeout> | undefined;
  watch(search, () => {
    clearTimeout(timer);
    timer = setTimeout(() => (list.page.value = 1), 300);
  });
  onScopeDispose(() => clearTimeout(timer));

  return { ...list, kind, search };
}

export type Invoices = ReturnType<typeof useInvoices>;
