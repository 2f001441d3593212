import { lazy } from 'react';
import { ListIcon } from '../design/icons.tsx';
import { openView } from '../page/openView.ts';
import type { Offers } from '../page/slots.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { developerWords } from './developerWords.ts';

const RUN_FACTS = 'runFacts';

/** Only in builds that are run by their developers. */
const developed = createStore({ isThere: false });
void ask(api.developer.coreRequestRate()).then(rate => {
  if (!isRefusal(rate)) developed.set({ isThere: rate.enabled });
});

export const offers: Offers = {
  views: [
    {
      kind: RUN_FACTS,
      icon: ListIcon,
      wish: 560,
      title: () => developerWords.facts,
      Body: lazy(() => import('./RunFactsView.tsx')),
      close: () => void import('./diagnostics.ts').then(({ collectDiagnostics }) => collectDiagnostics(false)),
    },
  ],
  chatActions: [
    {
      id: 'run-facts',
      words: developerWords.facts,
      run: chat => openView(RUN_FACTS, chat),
      isThere: () => developed.get().isThere,
      watch: developed.subscribe,
    },
  ],
};
