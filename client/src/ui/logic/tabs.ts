import type { ResultStatus } from '../../../../contract/results.ts';

export interface Tab<Key extends string | number = string> {
  key: Key;
  label: string;
  icon?: string;
  /** A count or a short word beside the label, in the colour of `status`. */
  badge?: string | number;
  status?: ResultStatus;
  /** Cannot be opened yet. */
  disabled?: boolean;
}
