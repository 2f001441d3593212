import { type Reader, record } from './reading/read.ts';
import { canonical } from './reading/values.ts';

/** The same words in the two languages of the application. */
export interface Bilingual {
  zh: string;
  en: string;
}

export const bilingual = (max: number): Reader<Bilingual> => record({ zh: canonical(max), en: canonical(max) });
