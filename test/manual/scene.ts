import type { BrowserContext, Page } from 'playwright-core';
import type { World } from './world.ts';

/** One place of the application that the manual speaks of, and how a reader comes there. */
export interface Scene {
  /** The sections whose quoted labels are looked for here, such as "3.1". */
  sections: string[];
  /** The address; ":sample" stands for the import of `samples/`, ":trading-08" for one of the world's others. */
  at: string;
  /**
   * Who looks: Ana, whose imports all other scenes see; somebody whose account is new, for whatever changes data;
   * or a visitor without an account.
   */
  by?: 'ana' | 'newcomer' | 'visitor';
  /** What is pressed there in turn, by its label, or whatever else is done. */
  press?: (string | ((walk: Walk) => Promise<unknown>))[];
  /** The picture's name, as the chapter has it; without one only the labels are looked for. */
  picture?: string;
  /** What it shows: all of these elements, in Playwright's selectors; the page's content unless it says otherwise. */
  frame?: string[];
  /** At most so many pixels of it, where a list goes on or the right half is empty. */
  width?: number;
  height?: number;
  /** The elements that get the numbers 1, 2, 3 that the text speaks of. */
  marks?: string[];
}

export interface Walk {
  page: Page;
  context: BrowserContext;
  world: World;
  /** For labels that stand elsewhere, such as in a mail. */
  alsoRead: (text: string) => void;
}
