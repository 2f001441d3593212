import { either, ifReads, type Reader, record, to } from './reading/read.ts';
import { canonical, displayText } from './reading/values.ts';

/** The same words in the two languages of the application. */
export interface Bilingual {
  zh: string;
  en: string;
}

export const bilingual = (max: number): Reader<Bilingual> => record({ zh: canonical(max), en: canonical(max) });

/** Words for a person, of which one language is enough. What is too long is cut. */
export function inEitherLanguage(max: number): Reader<Bilingual> {
  const words = displayText(max);
  return either(
    to(record({ zh: ifReads(words), en: ifReads(words) }), ({ zh, en }) => {
      const any = zh ?? en;
      return any === undefined ? undefined : { zh: zh ?? any, en: en ?? any };
    }),
    to(words, any => ({ zh: any, en: any })),
  );
}
