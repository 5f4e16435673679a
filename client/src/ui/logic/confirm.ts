import { shallowRef } from 'vue';

export interface Question {
  title: string;
  text: string;
  /** The verb on the button that goes ahead. */
  action: string;
  /** The action cannot be undone. */
  danger?: boolean;
}

/** The question that stands open; `Overlays` draws it. */
export const openQuestion = shallowRef<(Question & { answer: (yes: boolean) => void }) | null>(null);

/** Asks before something that matters: `if (!(await confirm({ … }))) return;` */
export function confirm(question: Question): Promise<boolean> {
  openQuestion.value?.answer(false);
  return new Promise((resolve) => {
    openQuestion.value = {
      ...question,
      answer(yes) {
        openQuestion.value = null;
        resolve(yes);
      },
    };
  });
}
