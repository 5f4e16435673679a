const weights = [7, 5, 3, 2, 1, 7, 5, 3, 2];

/** Whether a value holds a Romanian company code with the right check digit; signs and letters do not count. */
export function isValidCui(value: unknown): boolean {
  const digits = String(value ?? '').replace(/\D/g, '');
  if (digits.length < 2 || digits.length > 10) return false;
  const body = digits.slice(0, -1).padStart(weights.length, '0');
  const sum = weights.reduce((total, weight, position) => total + weight * Number(body[position]), 0);
  return ((sum * 10) % 11) % 10 === Number(digits.at(-1));
}
