import { ref, shallowRef } from 'vue';
import type { DayDetails, PaymentDetails } from '../../../../../contract/importViews.ts';
import { apiClient } from '../../../api/client.ts';
import { apiErrorText, useLatest, useToast } from '../../../ui/index.ts';
import type { KnownAccount } from '../../../parts/ledger/ledger.ts';
import type { CheckRow } from './details.ts';

/** What the dialogs show of the file: a supplier's payments, a day's transactions, an account's ledger. */
export function useRowsBehind(importId: string) {
  const toast = useToast();
  const latest = useLatest();
  const payments = shallowRef<PaymentDetails | null>(null);
  const day = shallowRef<DayDetails | null>(null);
  const account = shallowRef<KnownAccount | null>(null);
  /** The result whose payments are on their way. */
  const busyId = ref<number | null>(null);

  function showAccount(account_id: string) {
    account.value = { account_id };
  }

  async function showPayments({ id, _payDetail }: CheckRow) {
    busyId.value = id;
    const request = apiClient.getPaymentDetails(importId, _payDetail ?? '');
    const reply = await told(request, 'Eroare la încărcarea detaliilor');
    if (reply) payments.value = reply;
    if (busyId.value === id) busyId.value = null;
  }

  async function showDay(date: string) {
    const request = apiClient.getTransactionsByDate(importId, date);
    const reply = await told(request, 'Eroare la încărcarea tranzacțiilor');
    if (reply) day.value = reply;
  }

  /** Null when it failed, which the user is told, or when something else was asked for meanwhile. */
  async function told<Reply>(request: Promise<{ data: Reply }>, failure: string): Promise<Reply | null> {
    const isLatest = latest();
    try {
      const { data } = await request;
      return isLatest() ? data : null;
    } catch (error) {
      if (isLatest()) toast.error(failure, apiErrorText(error));
      return null;
    }
  }

  return { payments, day, account, busyId, showPayments, showDay, showAccount };
}
