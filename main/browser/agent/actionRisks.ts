/** What an input would set off, by what it lands on. */
import {
  inAppBrowserOutOfBoundsOfNameV1,
  type OutOfBounds,
  stricter,
} from '../../../core-contracts/browser/actionRisk.ts';
import type { InspectFacts } from './pageAccess.ts';

const strictest = (...all: (OutOfBounds | null)[]) => all.reduce(stricter, null);

/** The category to ask for; null when nothing is to be asked, or the person has allowed as much. */
export function needsConfirmation(category: OutOfBounds | null, confirmed: OutOfBounds | null): OutOfBounds | null {
  if (!category) return null;
  return confirmed && stricter(category, confirmed) === confirmed ? null : category;
}

export function formOutOfBounds(facts: InspectFacts | null): OutOfBounds | null {
  if (!facts) return null;
  return strictest(
    facts.payment ? 'payment' : null,
    facts.posting ? 'publish' : null,
    facts.personal ? 'submit_form' : null,
  );
}

/** Enter in a field presses the first button of its form. "Save" there asks nothing by its own words alone. */
export function enterOutOfBounds(facts: InspectFacts | null): OutOfBounds | null {
  const named = inAppBrowserOutOfBoundsOfNameV1(facts?.submits);
  return strictest(formOutOfBounds(facts), named === 'submit_form' ? null : named);
}

export function clickOutOfBounds(facts: InspectFacts | null, name: string): OutOfBounds | null {
  const named = inAppBrowserOutOfBoundsOfNameV1(name);
  const category = strictest(
    facts?.isFile ? 'upload' : null,
    facts?.download ? 'download' : null,
    facts?.isSubmit ? formOutOfBounds(facts) : null,
    inAppBrowserOutOfBoundsOfNameV1(facts?.words),
    inAppBrowserOutOfBoundsOfNameV1(facts?.told),
    named,
  );
  // "Save" on what sends no form asks nothing by its own words alone.
  if (category === 'submit_form' && facts && !facts.isSubmit && named === null) return null;
  return category;
}
