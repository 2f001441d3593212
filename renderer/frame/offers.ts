/** What the window can do. Only what a chat needs is in the first load; all other features come right after it. */
import { offers as attachments } from '../attachments/offers.ts';
import { offers as chat } from '../chat/offers.ts';
import { offer, offersFailed } from '../page/offered.ts';
import { fitPanes } from '../page/openView.ts';
import { allListen } from '../state/bridge.ts';

offer([attachments, chat]);

let isAsked = false;
/** Once for the life of the page. */
export async function offerTheRest(): Promise<void> {
  if (isAsked) return;
  isAsked = true;
  try {
    const { features } = await import('./features.ts');
    offer(features, true);
    fitPanes();
  } catch (error) {
    // Asked again, the page would get them without their styles: only a new page has them whole.
    offersFailed();
    reportError(error);
  }
  allListen();
}
