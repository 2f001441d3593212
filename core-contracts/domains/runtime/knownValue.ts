import { exact, nullable, type Reader, rules } from '../../../shared/reading/read.ts';
import { bool } from '../../../shared/reading/values.ts';

/** A metric of which Core says whether it knows it. */
export const knownValue = <T>(value: Reader<T>): Reader<{ known: boolean; value: T | null }> =>
  rules(exact({ known: bool, value: nullable(value) }), ({ known, value }, report) => {
    if (known !== (value !== null)) {
      report('Known insight metrics require a value; unknown metrics require null.', 'value');
    }
  });
