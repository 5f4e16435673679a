export interface Step {
  label: string;
  state: 'done' | 'active' | 'pending';
  /** How far the step is, for example "148 din 312 furnizori". */
  detail?: string;
}
