/** One entry of a select, a radio group or a searchable select. */
export interface Option<Value extends string | number = string | number> {
  value: Value;
  label: string;
  disabled?: boolean;
  /** Over it and its neighbours, in a `Select`. */
  group?: string;
}
