import { en } from './en.ts';
import { ro } from './ro.ts';

/** Every text of the report under its key; some are written around values, which come as text. */
export type Texts = typeof ro;

export type Language = 'ro' | 'en';

const translations: Record<Language, Partial<Texts>> = { ro, en };

/** A text in the wanted language, else in Romanian. */
export function t<Key extends keyof Texts>(lang: Language, key: Key): Texts[Key] {
  return translations[lang][key] ?? ro[key];
}

/** What a group of expenses such as "628" is called. */
export function getExpenseLabel(lang: Language, group: string): string {
  const key = `exp${group}`;
  return isExpense(key) ? t(lang, key) : `Cont ${group}x`;
}

/** English only when it is asked for in so many letters. */
export function languageOf(value: unknown): Language {
  return value === 'en' ? 'en' : 'ro';
}

type ExpenseKey = Extract<keyof Texts, `exp${number}`>;

function isExpense(key: string): key is ExpenseKey {
  return key in ro;
}
