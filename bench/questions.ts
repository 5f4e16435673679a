/**
 * "company" stores a large import of the first user, "results" what a file full of errors adds to it; "rest" is
 * answered when no work is left in the background. The others are measured here, since they store much themselves.
 */
export type Question =
  | 'report'
  | 'rest'
  | 'company'
  | 'results'
  | 'tools'
  | 'group'
  | 'periods'
  | 'portfolio'
  | 'valuation'
  | 'products'
  | 'administration';

export interface Report {
  steps: Moment[];
  /** Stretches of more than 20 ms in which nothing else was served. */
  holds: { from: number; to: number }[];
  /** In megabytes, since the start of the process. */
  peakMemory: number;
}
export interface Moment {
  step: string;
  at: number;
  peakMemory: number;
}
export interface Ready {
  port: number;
  /** Of the user who uploads first, and of those who work meanwhile. */
  tokens: string[];
}

export interface User {
  id: number;
  token: string;
}
