import { systemClock } from '../../../shared/clock.ts';
import { outbox } from '../../chat/state/stores.ts';
import { returnedFiles } from '../../page/bags.ts';
import { losesOnReload } from '../../page/busy.ts';
import { api } from '../../state/bridge.ts';
import { carry } from '../../state/carried.ts';
import { keptValues } from '../../state/kept.ts';
import { session } from '../../state/stores.ts';
import { createChosenFiles } from './chosenFiles.ts';

export const chosenFiles = createChosenFiles({
  api,
  kept: keptValues,
  clock: systemClock,
  holderOf: outbox.holderOf,
  bagFor: outbox.bagFor,
});

chosenFiles.start();
function takeReturned() {
  const returned = returnedFiles.get();
  if (returned.size === 0) return;
  returnedFiles.set(new Map());
  for (const [bag, files] of returned) chosenFiles.takeReturned(bag, files);
}
returnedFiles.subscribe(takeReturned);
takeReturned();
// Only this page can read them.
losesOnReload(() => [...chosenFiles.get().values()].flat().some(({ id }) => chosenFiles.contentOf(id) !== undefined));
session.onSignedIn(chosenFiles.enter);
carry('files', chosenFiles.held, chosenFiles.takeBack);
